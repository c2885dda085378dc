// How printer-watch.exe goes about its work.
const { pnpNodes } = require('./devices.cjs')
const { look, printingFaults } = require('./spooler.cjs')
const { probeHost, watchStatus } = require('./watch-status.cjs')

/** It is told of most changes; the others it sees when it looks by itself. */
const NOTICE_MS = 250
const LOOK_MS = 3000
const HEARTBEAT_MS = 60_000

function watchPrinters() {
  let names = []
  const reported = new Map()
  const hosts = new Map()
  let devices = present(look())
  const started = Date.now()
  const faults = () => printingFaults().watch ?? {}

  /** Lines leave in order, also those that leave in two pieces. */
  let sent = Promise.resolve()
  function say(event) {
    const { silent, cutsLines } = faults()
    if (silent) return
    const line = Buffer.from(`${JSON.stringify(event)}\n`)
    const cut = cutsLines ? insideOf(line) : line.length
    sent = sent.then(async () => {
      process.stdout.write(line.subarray(0, cut))
      if (!cutsLines) return
      await new Promise((resolve) => setTimeout(resolve, 20))
      process.stdout.write(line.subarray(cut))
    })
  }

  function report(name, status = watchStatus(look(), name)) {
    reported.set(name, status)
    say({ type: 'printer_status', printer: status })
  }

  /** @param {boolean} thoroughly also what nobody tells it: settings and hosts */
  function sample(thoroughly) {
    const shop = look()
    for (const name of names) {
      const status = watchStatus(shop, name)
      const known = reported.get(name)
      const isNews = thoroughly
        ? JSON.stringify(status) !== JSON.stringify(known)
        : status.statusBits !== known.statusBits || status.jobs !== known.jobs
      if (isNews) report(name, status)
    }
    if (thoroughly) probeHosts(shop)
    const now = present(shop)
    for (const deviceId of now.filter((id) => !devices.includes(id)))
      say({ type: 'device_arrived', deviceId })
    for (const deviceId of devices.filter((id) => !now.includes(id)))
      say({ type: 'device_removed', deviceId })
    devices = now
  }

  function probeHosts(shop) {
    const watched = names.map((name) => shop.find(name)?.setup.host).filter(Boolean)
    for (const host of new Set(watched)) {
      const result = probeHost(shop, host)
      if (hosts.get(host) === result.reachable && result.reachable) continue
      hosts.set(host, result.reachable)
      say({ type: 'probe_result', ...result })
    }
  }

  const commands = {
    watch({ printers }) {
      const added = printers.filter((name) => !names.includes(name))
      names = [...printers]
      for (const name of added) report(name)
      probeHosts(look())
    },
    probe({ printer }) {
      if (!faults().ignoresProbes) report(printer)
    },
    snapshot() {
      const shop = look()
      say({ type: 'snapshot', printers: names.map((name) => watchStatus(shop, name)) })
    },
    stop: end,
  }

  function end() {
    if (!faults().survivesStop) void sent.then(() => process.exit())
  }

  if (faults().complaint) process.stderr.write(`${faults().complaint}\n`)
  say({ type: 'ready' })
  setInterval(() => sample(false), NOTICE_MS)
  setInterval(() => sample(true), LOOK_MS)
  setInterval(() => {
    for (const name of names) say({ type: 'heartbeat', printer: { name } })
  }, HEARTBEAT_MS)
  setInterval(() => {
    const { endsAfter } = faults()
    if (endsAfter !== undefined && Date.now() >= started + endsAfter) process.exit(3)
  }, 20)

  return {
    end,
    /** @param {string} line */
    take(line) {
      const command = JSON.parse(line)
      if (!Object.hasOwn(commands, command.cmd)) throw new Error(`${command.cmd} is not simulated`)
      commands[command.cmd](command)
    },
  }
}

const present = (shop) =>
  pnpNodes(shop)
    .filter(({ Present }) => Present)
    .map(({ InstanceId }) => InstanceId)

/** A place in the middle, inside a character where there is one of several bytes. */
function insideOf(line) {
  const wide = line.findIndex((byte) => byte >= 0x80)
  return wide === -1 ? line.length >> 1 : wide + 1
}

module.exports = { watchPrinters }
