import { type ChildProcess, type StdioOptions, spawn } from 'node:child_process'
import { pcEnvironment, type ShopPc } from '../pc'

export interface LaunchOptions {
  /** an installed run, the default, or a development run */
  packaged?: boolean
  env?: Record<string, string | undefined>
  /** arguments of the program */
  args?: string[]
  /** the program's clock can be wound on */
  clock?: boolean
  /** the main process's code */
  entry?: string
  /** where the program's output goes */
  output?: 'inherit' | 'pipe'
}

/**
 * Starts the terminal on a simulated PC. It ends when its standard input is closed, so it never
 * outlives the caller; "close" of the returned process means that its windows are gone too.
 */
export function launchTerminal(pc: ShopPc, options: LaunchOptions = {}): ChildProcess {
  const { packaged = true, entry = 'out/main/index.cjs', args = [], output = 'inherit' } = options
  const first = options.clock ? ['--require', './sim/desktop/clock.cjs'] : []
  const stdio: StdioOptions = ['pipe', output, output]
  return spawn(process.execPath, [...first, '--require', './sim/register.cjs', entry, ...args], {
    stdio,
    env: {
      ...process.env,
      ...pcEnvironment(pc),
      SIM_PACKAGED: packaged ? '1' : '',
      SIM_STARTER: 'stdin',
      ...options.env,
    },
  })
}
