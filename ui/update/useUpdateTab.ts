import { reactive, watch } from 'vue'
import type { PublishedRelease, UpdateManifest } from '../../src/shared/records/update'
import { newestOnly, useAction } from '../actions'
import { fetchLatestVersion, fetchUpdateVersions } from '../api/updates'
import { bridge } from '../bridge'
import { localTime } from '../dates'
import { toast } from '../feedback'
import { t } from '../i18n'
import { useUpdateStore } from '../stores/update'
import { installUpdate, refusalOf } from './install'
import { startUpdateDownload } from './start-download'

const HISTORY_LENGTH = 3
const withoutV = (version: string) => version.replace(/^v/i, '')

interface Inputs {
  hasUpdate: boolean
  updateMarkVersion: string
}

/** What the update tab knows and does. */
export function useUpdateTab(props: Inputs, report: (hasUpdate: boolean) => void) {
  const store = useUpdateStore()

  const tab = reactive({
    pending: props.hasUpdate,
    /** a manual check has found the installer on disk */
    packageReady: false,
    current: '',
    target: props.updateMarkVersion,
    latest: '',
    latestTime: '',
    channel: '',
    loading: false,
    failed: false,
    history: [] as PublishedRelease[],
    expanded: undefined as string | number | undefined,
  })
  const announcement = reactive({
    visible: false,
    version: '',
    channel: 'production',
    releaseDate: '',
    releaseNotes: '',
    forceUpdate: false,
  })

  watch(
    () => props.hasUpdate,
    (hasUpdate) => {
      tab.pending = hasUpdate
    },
  )
  watch(
    () => props.updateMarkVersion,
    (version) => {
      if (version) tab.target = version
    },
  )

  function setPending(pending: boolean) {
    tab.pending = pending
    report(pending)
  }
  /** No update any more, here and in the title bar. */
  function forgetUpdate() {
    setPending(false)
    tab.packageReady = false
    tab.target = ''
    store.clearUpdate()
  }

  const askHistory = newestOnly()

  async function loadLatestUpdateLog(): Promise<void> {
    const isNewest = askHistory()
    tab.loading = true
    tab.failed = false
    const latest = loadLatestVersion(isNewest)
    try {
      const answer = await fetchUpdateVersions(
        withoutV(tab.current),
        'windows',
        'x64',
        HISTORY_LENGTH,
      )
      if (!answer.success) throw new Error('the release platform did not answer')
      if (!isNewest()) return
      tab.history = answer.data.items.slice(0, HISTORY_LENGTH)
      tab.channel = answer.data.channel ?? tab.channel
      tab.expanded = tab.history[0]?.id
    } catch (error) {
      console.error('[Update] the release history cannot be read:', error)
      if (isNewest()) Object.assign(tab, { failed: true, history: [], expanded: undefined })
    }
    await latest
    if (isNewest()) tab.loading = false
  }

  async function loadLatestVersion(isNewest: () => boolean) {
    const answer = await fetchLatestVersion('windows', 'x64').catch((error) => {
      console.error('[Update] the newest version cannot be read:', error)
      return undefined
    })
    if (!isNewest()) return
    const release = answer?.success ? answer.data : null
    tab.latest = release ? `v${release.version}` : ''
    tab.latestTime = localTime(release?.published_at) ?? ''
    if (release?.channel) tab.channel = release.channel
  }

  async function start() {
    try {
      const version = await bridge.getAppVersion()
      if (version) tab.current = `v${version}`
    } catch (error) {
      console.error('[Update] the version cannot be read:', error)
    }
    await loadLatestUpdateLog()
  }

  const check = useAction(async () => {
    toast.info(t('settings.checkingUpdate'))
    const answer = await bridge.checkForUpdate().catch(() => undefined)
    if (!answer?.success) return toast.error(answer?.message || t('settings.checkUpdateFailed'))
    if (answer.hasUpdate && answer.manifest) found(answer.manifest, answer.alreadyDownloaded)
    else {
      toast.success(t('settings.upToDate'))
      forgetUpdate()
    }
    await loadLatestUpdateLog()
  })

  function found(manifest: UpdateManifest, isOnDisk: boolean) {
    tab.target = `v${manifest.version}`
    setPending(true)
    if (isOnDisk) {
      toast.closeAll()
      tab.packageReady = true
      return
    }
    Object.assign(announcement, {
      visible: true,
      version: manifest.version,
      channel: manifest.channel === 'test' ? 'test' : 'production',
      releaseDate: manifest.releaseDate || '',
      releaseNotes: manifest.releaseNotes || manifest.description || t('update.noUpdateNotes'),
      forceUpdate: manifest.forceUpdate ?? false,
    })
  }

  async function acceptRelease() {
    announcement.visible = false
    const download = await startUpdateDownload(t('settings.updateStartFailed'))
    if (download === 'already') tab.packageReady = true
    if (download === 'started') toast.info(t('settings.updateDownloadStarted'))
  }

  const install = useAction(async () => {
    const installation = await installUpdate()
    if (installation.outcome === 'refused') return toast.error(refusalOf(installation.reason))
    if (installation.outcome !== 'missing') return
    if (installation.reason) return toast.error(refusalOf(installation.reason))
    toast.error(t('settings.packageInfoMissing'))
    tab.packageReady = false
  })

  const reset = useAction(async () => {
    const answer = await bridge.resetUpdateState().catch(() => undefined)
    if (!answer?.success) return toast.error(answer?.error || t('settings.resetUpdateStateFailed'))
    toast.success(t('settings.updateStateReset'))
    forgetUpdate()
  })

  const openAnnouncements = () =>
    void bridge
      .openAnnouncementsWindow()
      .catch((error) => console.error('[Update] the announcements cannot be opened:', error))

  return {
    tab,
    announcement,
    start,
    loadLatestUpdateLog,
    check,
    acceptRelease,
    install,
    reset,
    openAnnouncements,
  }
}
