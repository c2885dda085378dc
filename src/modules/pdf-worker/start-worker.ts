import { type ChildProcess, fork } from 'node:child_process'
import { followLines } from '../../main/printer-watch/lines'
import { WORKER_PROGRAM } from './worker-program'

/** Runs this program's own platform as plain Node. Fails when the system refuses that at once. */
export function startWorker(): ChildProcess {
  const options = {
    env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'] as ['ignore', 'pipe', 'pipe', 'ipc'],
    windowsHide: true,
  }
  const child = fork(WORKER_PROGRAM, [], options)
  // Unread output would hold it up in the end.
  followLines(child.stdout, (line) => console.log(line))
  followLines(child.stderr, (line) => console.warn(line))

  // While it works on a file it does not notice that this program has ended.
  const kill = () => child.kill('SIGKILL')
  process.once('exit', kill)
  child.once('close', () => process.off('exit', kill))
  return child
}
