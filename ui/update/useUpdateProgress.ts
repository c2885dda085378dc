import { onMounted, reactive } from 'vue'
import deployment from '../../deployment.json'
import { useAction } from '../actions'
import { bridge } from '../bridge'
import { reasonOf, toast } from '../feedback'
import { t } from '../i18n'
import { installUpdate, refusalOf } from './install'

const fresh = () => ({
  minimised: false,
  phase: 'downloading' as 'downloading' | 'downloaded' | 'installing' | 'failed',
  percent: 0,
  transferred: 0,
  total: 0,
  speed: 0,
  version: '',
  failure: '',
  /** the installer is on disk and verified */
  isReady: false,
})

/** Follows one download from its start to the installation, by what the updater tells. */
export function useUpdateProgress() {
  const progress = reactive({ visible: false, ...fresh() })
  const begin = (version = '') => Object.assign(progress, fresh(), { visible: true, version })
  const hide = () => Object.assign(progress, { visible: false, minimised: false })

  onMounted(() => {
    bridge.onUpdateDownloading(({ version }) => begin(version))
    bridge.onUpdateDownloadProgress(({ percent = 0, transferred = 0, total = 0, speed = 0 }) =>
      Object.assign(progress, { percent, transferred, total, speed }),
    )
    bridge.onUpdateDownloadComplete(() =>
      Object.assign(progress, {
        percent: 100,
        minimised: false,
        phase: 'downloaded',
        visible: true,
      }),
    )
    bridge.onUpdateColdReady(({ version = '', filePath }) =>
      Object.assign(progress, {
        minimised: false,
        version,
        isReady: Boolean(filePath),
        phase: 'downloaded',
      }),
    )
    bridge.onUpdateFailed(({ error }) =>
      Object.assign(progress, {
        minimised: false,
        failure: error || t('update.networkUnreachable'),
        phase: 'failed',
        visible: true,
      }),
    )
  })

  function minimise() {
    Object.assign(progress, { visible: false, minimised: true })
    toast.info(t('update.minimizedToFloatWindow'))
  }
  const restore = () => Object.assign(progress, { visible: true, minimised: false })

  /** The transfer itself goes on; only its window goes. */
  async function cancel() {
    hide()
    try {
      await bridge.cancelUpdateDownload()
      toast.info(t('update.downloadCancelled'))
    } catch (error) {
      console.error('[Update] the download cannot be cancelled:', error)
    }
  }

  const close = () => (progress.phase === 'downloading' ? void cancel() : void hide())

  const install = useAction(async () => {
    const installation = await installUpdate(() => {
      progress.phase = 'installing'
    })
    if (installation.outcome === 'missing') toast.error(t('update.invalidInstallPath'))
    if (installation.outcome === 'refused') {
      progress.phase = 'downloaded'
      toast.error(refusalOf(installation.reason))
    }
  })

  function skip() {
    hide()
    toast.info(t('update.installDeferred'))
  }

  const tryAgain = useAction(async () => {
    try {
      const { success, message } = await bridge.retryUpdateDownload()
      if (!success) return toast.error(message || t('print.retryFailed'))
      begin(progress.version)
      toast.info(t('update.downloadRestarted'))
    } catch (error) {
      const detail = reasonOf(error, t('common.unknownError'))
      toast.error(t('update.retryFailedDetail', { detail }))
    }
  })

  const fetchByHand = () =>
    void bridge
      .openExternalUrl(deployment.manualDownload)
      .catch((error) => console.error('[Update] the browser cannot be opened:', error))

  return { progress, minimise, restore, cancel, close, hide, install, skip, tryAgain, fetchByHand }
}

export type UpdateProgress = ReturnType<typeof useUpdateProgress>
