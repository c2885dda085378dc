import { startCloud } from './cloud'
import { deploymentFor, hostRulesFor } from './deployment'
import { createPc, removePc } from './pc'
import { type StartOptions, Terminal } from './terminal'

/** A terminal with a cloud of its own. Nothing of them is left after `stop`, except a PC that was given. */
export async function startShop(options: StartOptions = {}) {
  const cloud = await startCloud()
  const pc = createPc({ root: options.pc?.root, deployment: deploymentFor(cloud.url) })
  const env = { SIM_HOSTS: hostRulesFor(cloud.url), ...options.env }
  const terminal = new Terminal({ ...options, pc, env })
  const stop = async () => {
    await terminal.stop()
    await cloud.stop()
    if (!options.pc) removePc(pc)
  }
  return { cloud, pc, terminal, stop }
}
