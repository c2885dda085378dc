import path from 'node:path'
import { startCloud } from './cloud'
import { deploymentFor, hostRulesFor } from './deployment'
import { launchTerminal } from './desktop/launch'
import { createPc } from './pc'
import { keepPictures } from './pictures'

const PORT = 4100

/** The simulated shop for a person to try. Its PC keeps its state in `.sim/pc` from start to start. */
async function main() {
  const onScreen = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
  const cloud = await startCloud({ port: PORT, log: '.sim/cloud.jsonl' })
  const pc = createPc({ root: '.sim/pc', deployment: deploymentFor(cloud.url) })
  const pictures = path.join(pc.log, 'pictures')
  if (!onScreen) keepPictures(pc, pictures)

  const { process: terminal, orders } = launchTerminal(pc, {
    packaged: !process.argv.includes('--dev'),
    env: { SIM_HOSTS: hostRulesFor(cloud.url), SIM_SCREEN: onScreen ? '1' : '' },
  })
  const windows = onScreen
    ? 'its windows are open'
    : `no screen here, pictures of its windows are in ${path.relative('.', pictures)}`
  console.log(`
The cloud:     ${cloud.url} (push an order, cut the link, break an address)
The terminal:  ${windows}
The shop's PC: ${path.relative('.', pc.root)} (what Windows answers, and logs of all that happens)
Ctrl-C ends everything.
`)

  for (const end of ['SIGINT', 'SIGTERM', 'SIGHUP', 'disconnect']) {
    process.on(end, () => orders.end())
  }
  terminal.once('close', (code) => void cloud.stop().then(() => process.exit(code ?? 0)))
}

main().catch((error: NodeJS.ErrnoException) => {
  const taken = `Port ${PORT} is taken: end the simulated shop, or whatever runs there, first.`
  console.error(error.code === 'EADDRINUSE' ? taken : error.message)
  process.exit(1)
})
