/*
 * Saves the typed password in the cloud and then on this PC, and shows a toast for the outcome.
 */
import { useAction } from '../../actions'
import { saveSwitchConfig } from '../../api/terminal'
import { toast } from '../../feedback'
import { t } from '../../i18n'
import { keepLocally } from './local-config'
import type { SavedSetting } from './saved-setting'

/** Saves the password that closing the program asks for, exactly as it was typed. */
export const useClosePassword = (device: () => string, setting: SavedSetting<string>) =>
  useAction(async () => {
    // Read once, so typing during the request cannot give the cloud and this PC different
    // passwords.
    const close_password = setting.value
    try {
      await setting.save(async () => {
        // If the cloud refuses, keepLocally is not reached.
        await saveSwitchConfig({ device_unique_id: device(), close_password })
        await keepLocally({ close_password })
      })
      toast.success(t('settings.closePasswordSaved'))
    } catch (error) {
      console.error('[Settings] the close password is not saved:', error)
      toast.error(t('settings.saveClosePasswordFailed'))
    }
  })
