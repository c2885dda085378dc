import { thisPc } from '../pc'
import { findProcesses } from '../windows/processes.cjs'
import { readWindowsState } from '../windows/state'
import { note } from './log'
import { openWindows } from './open-windows'
import { prevented } from './stand-in'

/**
 * Windows shuts down. Each window is asked and then told; the programs are ended right after that,
 * whatever they are doing, and none hears of a quit.
 */
export function shutDown() {
  const about = { reasons: ['shutdown'] }
  for (const window of openWindows) {
    if (prevented(window, 'query-session-end', about)) return note('shutdown-refused')
  }
  for (const window of openWindows) window.emit('session-end', about)
  note('order-done', { do: 'shutdown' })
  // Itself last, or the watchdog would start it again.
  const running = findProcesses(readWindowsState(thisPc().windows, 'processes'))
  const others = running.filter(({ live, pid }) => live && pid !== process.pid)
  for (const pid of [...others.map((other) => other.pid), process.pid]) process.kill(pid, 'SIGKILL')
}
