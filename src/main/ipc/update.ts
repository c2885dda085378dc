/*
 * Connects the page's update requests to the update checker, the release queries and the print
 * tasks. Handlers look the checker up at the time of the request, and those that cannot do without
 * it give a fixed answer when there is none. A check by hand runs the checker and then reads its
 * error, its cold update and its manifest, in that order. The reset deals with the files first and
 * with the checker's memory of them last.
 */
import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import type { UpdateChecker } from '../../modules/updater'
import { NO_PROGRESS, UPDATE_STATE } from '../../modules/updater/constants'
import {
  announcementsAddress,
  findLatestRelease,
  listReleases,
} from '../../modules/updater/release-queries'
import type { UpdateCheckReply, UpdateRequests } from '../../shared/bridge/requests'
import type { ShellContext } from '../context'
import { openAnnouncementsWindow } from '../screen/announcements-window'
import { orFailure } from './failures'
import { finalizeTasks } from './finalize-tasks'
import { handleRequests } from './handle'

const NO_CHECKER = '更新检查器未初始化'

/** Answers the requests about releases. The checker comes late and goes with its window. */
export function register(ctx: ShellContext) {
  const { getUpdateChecker } = ctx
  // Gives `without` when there is no checker at the moment of the call, otherwise whatever
  // `operate` returns, a promise included. A checker looked up once at registration could be null
  // or outdated by the time a request comes.
  const ask = <Reply>(without: Reply, operate: (checker: UpdateChecker) => Reply): Reply => {
    const checker = getUpdateChecker()
    return checker ? operate(checker) : without
  }
  // Success means here that a checker was there and `operate` did not throw. Its result is
  // dropped, so a promise would not be waited for.
  const done = (operate: (checker: UpdateChecker) => void) =>
    ask({ success: false }, (checker) => {
      operate(checker)
      return { success: true }
    })

  handleRequests<UpdateRequests>({
    'open-announcements-window': () => openAnnouncementsWindow(announcementsAddress()),
    'check-for-update': async () => {
      const checker = getUpdateChecker()
      return checker ? checkNow(checker) : { success: false, message: NO_CHECKER }
    },
    'confirm-update-download': () => ask({ success: false }, (checker) => checker.startDownload()),
    // The page puts its own prompt away.
    'hide-update-prompt': () => done(() => {}),
    'cancel-update-download': () => done((checker) => checker.cancelUpdate()),
    'retry-update-download': () =>
      ask({ success: false, message: NO_CHECKER }, (checker) => checker.retryDownload()),
    'get-update-manifest': () => ask(null, (checker) => checker.getManifest()),
    'update-get-state': () =>
      ask({ state: UPDATE_STATE.IDLE, progress: NO_PROGRESS }, (checker) => ({
        state: checker.getState(),
        progress: checker.getDownloadProgress(),
      })),
    'reset-update-state': () => orFailure(() => resetUpdateState(getUpdateChecker())),
    'apply-cold-update': async ({ filePath, version }) => {
      const checker = getUpdateChecker()
      if (!checker) return { success: false, error: NO_CHECKER }
      // The version to update from is the checker's own, not one that the page sends.
      return checker.applyColdUpdate(filePath, version, checker.getCurrentVersion())
    },
    'get-cold-update-info': () => ask(null, (checker) => checker.getColdUpdateInfo()),
    'dismiss-cold-update': () => done((checker) => checker.dismissColdUpdate()),
    'get-update-mark': () => ask(null, (checker) => checker.getUpdateMark()),
    'update-ui-ready': () => {
      // Both calls are needed: the context keeps the readiness for a checker that is made later,
      // while one that exists already is told directly.
      ctx.setRendererUIReady(true)
      getUpdateChecker()?.setRendererReady()
      return { success: true }
    },
    'check-update-task-gate': async () => {
      try {
        const found = await ctx.checkProcessingPrintTasks()
        // Missing counts become 0. For example, { hasProcessingTasks: true, queuingCount: 2 } is
        // answered with blocked true, processingCount 0 and queuingCount 2.
        const { hasProcessingTasks: blocked, processingCount = 0, queuingCount = 0 } = found
        const orderNos = found.orderNos ?? []
        return { success: true, blocked, processingCount, queuingCount, orderNos }
      } catch (error) {
        console.error('[Main] print tasks not checked before the update:', error)
        // Here blocked false goes with success false, so the page can tell an unknown state from a
        // confirmed absence of tasks.
        return { success: false, blocked: false, processingCount: 0, queuingCount: 0, orderNos: [] }
      }
    },
    'force-update-finalize-tasks': () => finalizeTasks(ctx),
    'get-update-versions': (query) => listReleases(query?.limit),
    'get-latest-version': () => findLatestRelease(),
  })
}

async function checkNow(checker: UpdateChecker): Promise<UpdateCheckReply> {
  await checker.check(false, false)
  // Has to be read after the check, because a refusal by the server shows up here and not as an
  // exception; its text becomes the message of the reply.
  if (checker.lastCheckError) return { success: false, message: checker.lastCheckError }
  const info = checker.coldUpdateInfo
  // A remembered installer counts only while its file is on the disk. Once the file is gone, the
  // manifest decides, and hasUpdate is true exactly when there is one.
  if (!info?.filePath || !fs.existsSync(info.filePath)) {
    const manifest = checker.getManifest()
    return { success: true, hasUpdate: manifest !== null, manifest, alreadyDownloaded: false }
  }
  const mark = checker.getUpdateMark()
  const { version, filePath, fromVersion } = info
  const releaseDate = mark?.releaseDate || mark?.release_date || ''
  // Later fields win over those of the mark, so version and path are the installer's. Spreading a
  // null mark adds nothing.
  const manifest = { ...mark, version, updateType: 'cold', filePath, fromVersion, releaseDate }
  return { success: true, hasUpdate: true, manifest, alreadyDownloaded: true }
}

/** For an operator whose update is stuck. A download that runs goes on. */
function resetUpdateState(checker: UpdateChecker | null) {
  const cleaned: string[] = []
  // The mark can be cleared only through a checker. Without one it stays, and the files below are
  // removed all the same.
  if (checker) {
    checker._clearUpdateMark()
    cleaned.push('update-mark.json')
  }
  const remove = (name: string) => {
    const file = path.join(app.getPath('userData'), name)
    if (!fs.existsSync(file)) return
    fs.rmSync(file)
    // Listed after the removal, so a file that cannot be removed is not reported; its error ends
    // the reset.
    cleaned.push(name)
  }
  remove('version-config.json')
  if (removeInstallers()) cleaned.push('updateData/')
  remove('.cold_update_marker')
  if (checker) {
    // When the installer folder could not be removed, information kept here could make the next
    // checkNow find the file and report it as downloaded.
    checker.coldUpdateInfo = null
    checker.pendingManifest = null
    checker._resetTimer()
  }
  console.log('[Updater] reset:', cleaned.join(', '))
  return { success: true as const, cleaned }
}

/** One that is being downloaded cannot be removed, and must not hold up the rest. */
function removeInstallers() {
  const folder = path.join(app.getPath('userData'), 'updateData')
  if (!fs.existsSync(folder)) return false
  try {
    fs.rmSync(folder, { recursive: true, force: true })
  } catch (error) {
    console.warn('[Updater] not removed:', (error as Error).message)
  }
  // True means that the folder was there, even if something in it is left.
  return true
}
