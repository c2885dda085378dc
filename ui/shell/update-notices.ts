/*
 * Sorts the updater's messages into the update store and, for some of them, into an announcement
 * on the page. Both bridge events run through one function, so the content of a notice decides
 * what happens and not the event that brought it. Nothing is heard until listen is called;
 * accepting hides the announcement before the download starts.
 */
import { reactive } from 'vue'
import type { MainEvents } from '../../src/shared/bridge/events'
import { bridge } from '../bridge'
import { type OfferedRelease, useUpdateStore } from '../stores/update'
import { startUpdateDownload } from '../update/start-download'

type Notice = MainEvents['update-available'] | MainEvents['update-mark-shown']

/** Decides for each release that the updater tells of whether it is announced or only marked. */
export function useUpdateNotices() {
  const store = useUpdateStore()
  /** a release is announced once as long as the page lives */
  const announced = new Set<string>()
  const announcement = reactive({
    visible: false,
    version: '',
    channel: 'production',
    updateType: 'cold',
    releaseDate: '',
    releaseNotes: '',
    forceUpdate: false,
  })

  function take(notice: Notice | undefined) {
    if (!notice?.version) return
    const release = releaseOf(notice)
    // Comes before the announcing, so a finished package opens nothing and does not use up its
    // name in the set.
    if ('filePath' in notice && notice.filePath) return store.setPackageReady(release)
    if ('_silent' in notice && notice._silent) return store.setUpdateAvailable(release)
    // The channel belongs to the key: 2.0.0 on test and 2.0.0 on production are announced
    // separately.
    const name = `${notice.channel}:${notice.version}`
    if (announced.has(name)) return
    announced.add(name)
    const channel = notice.channel === 'test' ? 'test' : 'production'
    Object.assign(announcement, release, { channel, visible: true })
    store.setUpdateAvailable(release)
  }

  function listen() {
    bridge.onUpdateAvailable(take)
    bridge.onUpdateMarkShown(take)
  }

  async function accept() {
    announcement.visible = false
    await startUpdateDownload()
  }

  return { announcement, listen, accept }
}

const releaseOf = (notice: Notice): Required<OfferedRelease> => ({
  version: notice.version,
  updateType: notice.updateType || 'cold',
  releaseNotes: notice.releaseNotes || notice.description || '',
  releaseDate: notice.releaseDate || '',
  forceUpdate: notice.forceUpdate ?? false,
})
