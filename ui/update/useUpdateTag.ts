import { onMounted } from 'vue'
import { useAction } from '../actions'
import { bridge } from '../bridge'
import { toast } from '../feedback'
import { t } from '../i18n'
import { useUpdateStore } from '../stores/update'
import { installUpdate } from './install'
import { startUpdateDownload } from './start-download'

/** One click on the tag of the title bar brings the update as far as it can go. */
export function useUpdateTag() {
  const store = useUpdateStore()
  /** An installer was on disk when we last heard of it. */
  let isOnDisk = false

  function packageReady(version = '') {
    isOnDisk = true
    store.setPackageReady({ version, updateType: 'cold' })
  }
  function updateAvailable(version = '') {
    isOnDisk = false
    store.setUpdateAvailable({ version, updateType: 'cold' })
  }

  onMounted(async () => {
    bridge.onUpdateColdReady(({ version, filePath }) => {
      packageReady(version)
      isOnDisk = Boolean(filePath)
    })
    bridge.onUpdateMarkShown(({ version, updateType, filePath }) => {
      if (updateType !== 'cold') return
      if (filePath) packageReady(version)
      else updateAvailable(version)
    })
    bridge.onUpdateDownloadProgress(({ percent = 0, transferred = 0, total = 0, speed = 0 }) =>
      store.updateProgress({ percent, transferred, total, speed }),
    )
    bridge.onUpdateDownloadComplete(() => store.downloadComplete())
    const info = await bridge.getColdUpdateInfo().catch(() => null)
    if (info?.filePath) packageReady(info.version)
  })

  /** False when there is nothing to install after all. */
  async function install(): Promise<boolean> {
    const installation = await installUpdate(() => store.startInstalling())
    if (installation.outcome === 'missing') {
      isOnDisk = false
      return false
    }
    if (installation.outcome === 'refused') {
      store.setFailed(installation.reason)
      toast.error(installation.reason)
    }
    return true
  }

  const press = useAction(async () => {
    if (isOnDisk && (await install())) return
    const download = await startUpdateDownload()
    if (download === 'started') toast.info(t('update.downloadStarted'))
    if (download === 'already') {
      isOnDisk = true
      await install()
    }
  })

  return { press }
}
