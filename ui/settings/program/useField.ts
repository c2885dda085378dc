import type { MessageKey } from '../../../src/i18n/catalogue-keys'
import { useAction } from '../../actions'
import { confirmed, toast } from '../../feedback'
import { t } from '../../i18n'
import type { SavedSetting } from './saved-setting'

interface Field<Value> {
  setting: SavedSetting<Value>
  /** the nearest value that the setting can have */
  hold: (typed: Value) => Value
  question: (from: Value, to: Value) => { title: string; text: string }
  /** completes when it is saved and the operator knows */
  save: (value: Value) => Promise<void>
  failed: MessageKey
  /** what was typed stays when it could not be saved */
  staysOnFailure?: boolean
}

/** What happens when the operator leaves a field: a new value is saved once he has confirmed it. */
export const useField = <Value>({ setting, hold, question, save, failed, ...more }: Field<Value>) =>
  useAction(async () => {
    const value = hold(setting.value)
    setting.value = value
    if (value === setting.saved) return setting.restore()
    if (!(await confirmed({ type: 'warning', ...question(setting.saved, value) })))
      return setting.restore()
    try {
      await setting.save(() => save(value))
    } catch (error) {
      console.error('[Settings] a field is not saved:', error)
      if (!more.staysOnFailure) setting.restore()
      toast.error(t(failed))
    }
  })
