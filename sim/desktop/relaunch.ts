import { spawn } from 'node:child_process'
import type { Socket } from 'node:net'
import type { RelaunchOptions } from 'electron'
import { starterPipe } from './control'

/**
 * Starts the program again as soon as this process has ended, whatever ends it: a waiting shell reads
 * from a pipe that only this process holds open.
 */
export function relaunchAfterExit(options: RelaunchOptions = {}) {
  const [, entry = '', ...same] = process.argv
  const args = options.args?.filter((arg) => arg !== entry) ?? same
  const program = [process.execPath, ...process.execArgv, entry, ...args]
  const shell = spawn('/bin/sh', ['-c', 'read -r _ <&4; exec "$@" 4<&-', 'relaunch', ...program], {
    detached: true,
    stdio: ['ignore', 'inherit', 'inherit', starterPipe ?? 'ignore', 'pipe'],
  })
  shell.unref()
  const heldOpen = shell.stdio[4] as Socket
  heldOpen.unref()
}
