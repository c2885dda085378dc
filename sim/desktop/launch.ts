import { type ChildProcess, spawn } from 'node:child_process'
import type { Writable } from 'node:stream'
import { pcEnvironment, type ShopPc } from '../pc'

export interface LaunchOptions {
  /** an installed run, the default, or a development run */
  packaged?: boolean
  env?: Record<string, string | undefined>
  /** arguments of the program */
  args?: string[]
  /** the program's clock can be wound on */
  clock?: boolean
  /** other code than the application's for the main process */
  entry?: string
  /** where the program's output goes; a number is that of an open file */
  output?: 'inherit' | 'pipe' | number
}

const STARTER_PIPE = 3

export interface Launched {
  /** its "close" means that the windows and relaunched programs are gone too */
  process: ChildProcess
  /** takes orders, one line of JSON each; ending it ends the program */
  orders: Writable
}

/** Starts the terminal on a simulated PC. It never outlives the caller, however that ends. */
export function launchTerminal(pc: ShopPc, options: LaunchOptions = {}): Launched {
  const { packaged = true, entry = 'sim/desktop/boot.cjs', args = [], output = 'inherit' } = options
  const first = options.clock ? ['--require', './sim/desktop/clock.cjs'] : []
  const command = [...first, '--require', './sim/register.cjs', entry, ...args]
  const program = spawn(process.execPath, command, {
    stdio: ['ignore', output, output, 'pipe'],
    env: {
      ...process.env,
      ...pcEnvironment(pc),
      SIM_PACKAGED: packaged ? '1' : '',
      SIM_STARTER: String(STARTER_PIPE),
      ...options.env,
    },
  })
  const orders = program.stdio[STARTER_PIPE] as Writable
  // The program may have ended before the last order reaches it.
  orders.on('error', () => {})
  return { process: program, orders }
}
