import path from 'node:path'
import { startCloud } from './cloud'
import { deploymentFor, hostRulesFor } from './deployment'
import { launchTerminal } from './desktop/launch'
import { createPc } from './pc'
import { startPrintShop } from './printers/print-shop'

const CLOUD_PORT = 4100
const SCREEN_PORT = 4101
const PRINTERS_PORT = 4102

/** The simulated shop for a person to try. Its PC keeps its state in `.sim/pc` from start to start. */
async function main() {
  const hasScreen = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
  const cloud = await startCloud({
    port: CLOUD_PORT,
    log: '.sim/cloud.jsonl',
    repeatOrdersEvery: 60_000,
    links: { 'The print shop': `http://localhost:${PRINTERS_PORT}` },
  })
  const pc = createPc({ root: '.sim/pc', deployment: deploymentFor(cloud.url) })
  const printers = await startPrintShop(pc, { port: PRINTERS_PORT })
  const screen = hasScreen ? { SIM_SCREEN: '1' } : { SIM_SCREEN_PORT: `${SCREEN_PORT}` }
  const { process: terminal, orders } = launchTerminal(pc, {
    packaged: !process.argv.includes('--dev'),
    env: { SIM_HOSTS: hostRulesFor(cloud.url), ...screen },
  })
  const windows = hasScreen
    ? 'its windows are open'
    : `http://localhost:${SCREEN_PORT} (no screen here: look at its windows and click them there)`
  console.log(`
The cloud:     ${cloud.url} (push an order, cut the link, break an address)
The terminal:  ${windows}
The printers:  ${printers.url} (see what they print, open a door, pull a cable)
The shop's PC: ${path.relative('.', pc.root)} (what Windows answers, and logs of all that happens)
Ctrl-C ends everything.
`)

  for (const end of ['SIGINT', 'SIGTERM', 'SIGHUP', 'disconnect']) {
    process.on(end, () => orders.end())
  }
  terminal.once('close', (code) => {
    void Promise.all([cloud.stop(), printers.stop()]).then(() => process.exit(code ?? 0))
  })
}

main().catch((error: NodeJS.ErrnoException) => {
  const taken = `Port ${CLOUD_PORT} is taken: end the simulated shop, or whatever runs there, first.`
  console.error(error.code === 'EADDRINUSE' ? taken : error.message)
  process.exit(1)
})
