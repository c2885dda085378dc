import { app, powerSaveBlocker } from 'electron'
import { preventSystemSleep, restoreSystemSleep } from './power-plan'

const PATROL_INTERVAL = 30_000

let patrol: NodeJS.Timeout | undefined
let blockerId: number | null = null

/** Keeps Windows awake: orders come in at any hour. Its commands run in the background. */
export function startPowerManagement() {
  startPowerSaveBlocker()
  preventSystemSleep().catch((error) => {
    console.warn('[PowerManager] sleeping not switched off:', error)
  })
  patrol = setInterval(startPowerSaveBlocker, PATROL_INTERVAL)
  app.on('will-quit', () => void releasePowerManagement())
}

/** Lets Windows sleep as before. The clean-up and the last moment of a quit may both come here. */
export async function releasePowerManagement(): Promise<void> {
  try {
    clearInterval(patrol)
    stopPowerSaveBlocker()
    await restoreSystemSleep()
    console.log('[PowerManager] released')
  } catch (error) {
    console.warn('[PowerManager] not released:', error)
  }
}

/** Also the patrol's work: a blocker that somebody ended is replaced. */
function startPowerSaveBlocker() {
  try {
    if (blockerId !== null && powerSaveBlocker.isStarted(blockerId)) return
    blockerId = powerSaveBlocker.start('prevent-app-suspension')
  } catch (error) {
    console.warn('[PowerManager] no power-save blocker:', error)
  }
}

function stopPowerSaveBlocker() {
  try {
    if (blockerId === null || !powerSaveBlocker.isStarted(blockerId)) return
    powerSaveBlocker.stop(blockerId)
    blockerId = null
  } catch (error) {
    console.warn('[PowerManager] power-save blocker not stopped:', error)
  }
}
