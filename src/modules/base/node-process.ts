import { type ChildProcess, fork } from 'node:child_process'
import { followLines } from './lines'

/** Runs a program on this program's own platform as plain Node. Fails when the system refuses that at once. */
export function startNodeProcess(program: string, variables: NodeJS.ProcessEnv = {}): ChildProcess {
  const options = {
    env: { ...process.env, ...variables, ELECTRON_RUN_AS_NODE: '1' },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'] as ['ignore', 'pipe', 'pipe', 'ipc'],
    windowsHide: true,
  }
  const child = fork(program, [], options)
  // Unread output would hold it up in the end.
  followLines(child.stdout, (line) => console.log(line))
  followLines(child.stderr, (line) => console.warn(line))

  // While it is busy it does not notice that this program has ended.
  const kill = () => child.kill('SIGKILL')
  process.once('exit', kill)
  child.once('close', () => process.off('exit', kill))
  return child
}
