import { bridge } from '../bridge'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { useUpdateStore } from '../stores/update'

/**
 * Has the offered release downloaded, wherever the operator asked for it, and says so when it is refused.
 * `already`: its installer lies on disk.
 */
export async function startUpdateDownload(
  refusal = t('update.downloadStartFailed'),
): Promise<'started' | 'already' | 'refused'> {
  const store = useUpdateStore()
  try {
    const { success, message, alreadyDownloaded } = await bridge.confirmUpdateDownload()
    if (!success) {
      toast.error(message ? `${refusal}: ${message}` : refusal)
      return 'refused'
    }
    if (alreadyDownloaded) {
      store.setPackageReady({ version: store.version })
      return 'already'
    }
    store.startDownloading()
    return 'started'
  } catch (error) {
    console.error('[Update] the download could not be asked for:', error)
    toast.error(reasonOf(error, refusal))
    return 'refused'
  }
}
