import { runCommand } from '../base/windows-command'
import { _testTcpPort, REFUSED, testNetworkConnection } from './network'

/** Where PCs share their printers, and where network printers take jobs. */
const PORTS = [445, 9100]
const PORT_TIME_LIMIT_MS = 2500
const LOOKUP_TIME_LIMIT_MS = 5000

const IS_ADDRESS = /^\d+(\.\d+){3}$/
/** Nothing that a command could take for an option. */
const IS_NAME = /^[\p{L}\d_.][\p{L}\d_.-]*$/u
/** Reads the same in every language and code page. */
const MAC_ADDRESS = /\b([\da-f]{2}-){5}[\da-f]{2}\b/i

/**
 * Many printers take one connection at a time, that of the job which they print, and refuse all others
 * meanwhile. Ask only for a printer that prints: else somebody else may have got its address.
 */
export async function isBusy(host: string): Promise<boolean> {
  const tests = PORTS.map((port) => testNetworkConnection(host, port, PORT_TIME_LIMIT_MS))
  return (await Promise.all(tests)).some(({ reason }) => reason === REFUSED)
}

/** Is the PC or network printer there? Its ports tell, or its name in the shop's network. */
export async function isHostReachable(host: string): Promise<boolean> {
  const tests = PORTS.map((port) => _testTcpPort(host, port, PORT_TIME_LIMIT_MS))
  if ((await Promise.all(tests)).includes(true)) return true
  if (IS_ADDRESS.test(host) || !IS_NAME.test(host)) return false
  const run = await runCommand('nbtstat', ['-a', host], { timeLimit: LOOKUP_TIME_LIMIT_MS })
  return run.success && MAC_ADDRESS.test(run.stdout)
}
