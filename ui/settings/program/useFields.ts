import { boundLogDays } from '../../../src/shared/log-retention'
import { saveFileConfig } from '../../api/terminal'
import { bridge } from '../../bridge'
import { toast } from '../../feedback'
import { t } from '../../i18n'
import { cleanupOptions } from './cleanup-options'
import type { FileSettings } from './program-settings'
import { saveSwitchSetting } from './save-switch-setting'
import { useField } from './useField'
import type { SettingFields } from './useProgramSettings'
import { tellState } from './useSwitches'

const MOST_HOURS = 999
const ALIAS_LENGTH = 50

/** The fields that are saved when the operator leaves them. */
export function useFields(device: () => string, fields: SettingFields, files: FileSettings) {
  const autoRetryFailed = useField({
    setting: fields.auto_retry_failed,
    hold: (typed) => Math.min(Math.max(typed ?? 0, 0), MOST_HOURS),
    question: (from, to) => ({
      title: t('program.retrySaveTitle'),
      text: t('program.retrySaveConfirm', { from, to }),
    }),
    async save(hours) {
      const change = {
        key: 'auto_retry_failed',
        value: hours ?? 0,
        deviceUniqueId: device(),
      } as const
      await saveSwitchSetting(change, fields.auto_retry_failed.saved ?? 0)
      const state = hours
        ? t('settings.autoRetryOnState', { count: hours })
        : t('settings.autoRetryOffState')
      tellState('settings.autoRetryFailedFeature', state)
    },
    failed: 'settings.saveFailed',
  })

  const computerAlias = useField({
    setting: fields.alias,
    hold: (typed) => [...typed.trim()].slice(0, ALIAS_LENGTH).join(''),
    question(from, to) {
      const none = t('program.computerAliasEmpty')
      return {
        title: t('program.computerAliasSaveTitle'),
        text: t('program.computerAliasSaveConfirm', { from: from || none, to: to || none }),
      }
    },
    async save(alias) {
      await saveFileConfig({ alias, device_unique_id: device() })
      toast.success(t('program.computerAliasSaved'))
    },
    failed: 'settings.saveFailed',
  })

  const logSaveDays = useField({
    setting: fields.save_log_days,
    hold: boundLogDays,
    question: (from, to) => ({
      title: t('program.logSaveTitle'),
      text: t('program.logSaveConfirm', { from, to }),
    }),
    async save(days) {
      const { downloadDir, saveDays } = files
      await saveFileConfig({
        auto_print_dir: downloadDir,
        temp_download_dir: downloadDir,
        save_days: saveDays,
        save_log_days: days,
        device_unique_id: device(),
      })
      await bridge
        .reloadFileCleanupConfig(cleanupOptions(files, days))
        .catch((error) => console.warn('[Settings] 通知主进程更新文件清理配置失败:', error))
      const change = { from: fields.save_log_days.saved, to: days }
      void bridge
        .writeLocalLog('LOG_SAVE_DAYS_CHANGED', t('settings.logSaveDaysChangeLog', change))
        .catch((error) => console.warn('[Settings] not in the operation log:', error))
      toast.success(t('settings.fileSettingsSaved'))
    },
    failed: 'settings.saveFileSettingsFailed',
    staysOnFailure: true,
  })

  return { autoRetryFailed, computerAlias, logSaveDays }
}
