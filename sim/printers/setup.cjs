// One printer as it is set up. printers.json may leave out everything but name, driver and port.

const FOUR_MINUTES = 240_000

/** Each pattern stands for the port of one kind of connection. */
const connections = {
  share: /^\\\\([^\\]+)\\/,
  tcp: /^(?:IP_)?(\d+\.\d+\.\d+\.\d+)/i,
  wsd: /^WSD/i,
  virtual: /^(?:PORTPROMPT|nul|FILE|SHRFAX):/i,
  usb: /^/,
}

/** How soon Windows notices, in milliseconds; null: never. */
const usualDelays = {
  fault: 2000,
  gone: null,
  device: 1000,
  setting: 1000,
  settingOff: 3000,
  settingOffSpooler: FOUR_MINUTES,
  deletion: 2000,
}

/** @param {any} printer an entry of printers.json */
function fullSetup(printer) {
  // A printer of another PC bears that PC's name; its port is one over there.
  const remote = connections.share.exec(printer.name)
  const [kind, pattern] = remote
    ? ['share', connections.share]
    : Object.entries(connections).find(([, port]) => port.test(printer.port))
  const noticesAbsence = kind === 'usb' || kind === 'share'
  return {
    state: 'ready',
    pageMs: 2000,
    spoolMs: 10,
    colour: true,
    duplex: true,
    papers: ['A4'],
    trays: ['Auto'],
    tellsWhenIdle: true,
    countsPages: true,
    connection: kind,
    isRemote: Boolean(remote),
    host: (remote ?? pattern.exec(printer.port))?.[1],
    ...printer,
    delays: { ...usualDelays, ...(noticesAbsence ? { gone: 2000 } : {}), ...printer.delays },
  }
}

/** Windows takes names of printers in any letter case. */
const isNamed = (name) => (printer) => printer.name.toLowerCase() === String(name).toLowerCase()

module.exports = { fullSetup, isNamed }
