import { afterAll } from 'vitest'
import { removePc, type ShopPc } from '../sim/pc'
import { type StartOptions, Terminal } from '../sim/terminal'

export { type StartOptions, switchFaults, type Terminal } from '../sim/terminal'

const started = new Set<Terminal>()

/** Starts the built program on a simulated PC. All of it is gone when the test file ends. */
export function startTerminal(options: StartOptions = {}) {
  const terminal = new Terminal(options)
  started.add(terminal)
  return terminal
}

afterAll(async () => {
  await Promise.all([...started].map((terminal) => terminal.stop()))
  for (const pc of new Set<ShopPc>([...started].map((terminal) => terminal.pc))) removePc(pc)
})
