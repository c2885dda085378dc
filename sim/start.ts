/*
 * Brings up the cloud, the PC, the printers and the terminal, prints where to reach them, and ends
 * them together. The cloud starts first, because its address goes into the PC's deployment and the
 * terminal's host rules, and its store supplies the printers' aliases. The terminal comes last,
 * and normally its closing shuts down the rest: a signal to this process only ends the stream of
 * orders and leaves the remainder to the close handler.
 */
import fs from 'node:fs'
import path from 'node:path'
import { startCloud } from './cloud'
import { firstSteps } from './cloud/first-steps'
import { openPort } from './cloud/web-server'
import { deploymentFor, hostRulesFor } from './deployment'
import { launchTerminal } from './desktop/launch'
import { createPc } from './pc'
import { startPrintShop } from './printers/print-shop'

const CLOUD_PORT = 4100
const SCREEN_PORT = 4101
const PRINTERS_PORT = 4102

/** The shop and its PC stay here from start to start. */
const KEPT = '.sim'
const LOG = path.join(KEPT, 'terminal.log')

/** The simulated shop for a person to try. */
async function main() {
  const isDevelopment = process.argv.includes('--dev')
  const hasScreen = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
  const store = path.join(KEPT, 'shop.json')
  // Asked before the cloud is given this path as its store, or a first start could pass for a
  // later one.
  const isFirst = !fs.existsSync(store)
  const cloud = await startCloud({
    port: CLOUD_PORT,
    store,
    log: path.join(KEPT, 'cloud.jsonl'),
    repeatOrdersEvery: 60_000,
    links: { 'The print shop': `http://localhost:${PRINTERS_PORT}` },
  })
  const pc = createPc({ root: path.join(KEPT, 'pc'), deployment: deploymentFor(cloud.url) })
  // Reads both lists anew at each call; a name in neither gives undefined.
  const aliasOf = (name: string) =>
    [...cloud.store.printers, ...cloud.store.photo_printers].find((one) => one.name === name)?.alias
  const printers = await startPrintShop(pc, { port: PRINTERS_PORT, aliasOf })
  if (!hasScreen) await mustBeFree(SCREEN_PORT)
  const screen = hasScreen ? { SIM_SCREEN: '1' } : { SIM_SCREEN_PORT: `${SCREEN_PORT}` }
  const windows = hasScreen
    ? 'its windows are open'
    : `http://localhost:${SCREEN_PORT} (no screen here: look at its windows and click them there)`
  const steps = firstSteps(cloud.store, { isDevelopment }).map((step) => `  ${step}`)
  console.log(`
The cloud:     ${cloud.url} (push an order, cut the link, break an address)
The terminal:  ${windows}
${steps.join('\n')}
The printers:  ${printers.url} (see what they print, open a door, pull a cable)
The shop's PC: ${path.relative('.', pc.root)} (what Windows answers, and logs of all that happens)
${isDevelopment ? '' : `The terminal's own words go to ${LOG}.\n`}\
All of it ${isFirst ? 'stays as you leave it' : 'is as you left it'}: to begin anew, end it and delete the folder ${KEPT}.
Ctrl-C ends everything.
`)
  const { process: terminal, orders } = launchTerminal(pc, {
    packaged: !isDevelopment,
    env: { SIM_HOSTS: hostRulesFor(cloud.url), ...screen },
    // A rush of orders must not push the addresses off the screen.
    output: isDevelopment ? 'inherit' : fs.openSync(LOG, 'w'),
  })

  let isWanted = true
  let isKilled = false
  const closeShop = (code = 0) =>
    void Promise.all([cloud.stop(), printers.stop()]).then(() => process.exit(code))
  for (const end of ['SIGINT', 'SIGTERM', 'SIGHUP', 'disconnect']) {
    process.on(end, () => {
      isWanted = false
      // A killed terminal has already sent its one close event, so nothing else would shut the
      // shop down here.
      if (isKilled) closeShop()
      else orders.end()
    })
  }
  terminal.once('close', (code, signal) => {
    // Only a packaged terminal that a signal ended, with nobody having asked for the end, leaves
    // the cloud and the printers running.
    isKilled = Boolean(signal) && isWanted && !isDevelopment
    if (isKilled) return console.log('The terminal was killed: its watchdog starts it again.')
    if (code && isWanted && !isDevelopment)
      console.error(`The terminal has failed: ${LOG} tells why.`)
    // The code is null after a signal: a terminal killed under --dev ends the shop with 0, one
    // that exits with 3 passes on 3.
    closeShop(code ?? 0)
  })
}

/** The terminal itself opens the port of its screen, too late to tell anybody that it cannot. */
async function mustBeFree(port: number) {
  const nobody = async () => {}
  // A taken port rejects here, and the error reaches the catch below main.
  await (await openPort(port, { serve: nobody, upgrade: nobody })).close()
}

main().catch(({ code, port, message }: NodeJS.ErrnoException & { port?: number }) => {
  const taken = `Port ${port} is taken: end the simulated shop, or whatever runs there, first.`
  console.error(code === 'EADDRINUSE' ? taken : message)
  process.exit(1)
})
