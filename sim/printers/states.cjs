// What can be the matter with a printer, and how Windows calls it once it knows.

/** Bits of the spooler's status of a printer. */
const STATUS = { paused: 0x1, offline: 0x80, printing: 0x400 }
/** Bits of the spooler's attributes of a printer. */
const ATTRIBUTE = {
  default: 0x4,
  shared: 0x8,
  network: 0x10,
  local: 0x40,
  workOffline: 0x400,
  bidirectional: 0x800,
}

/**
 * `kind` says who notices: a "fault" is told by the driver, a printer that is "gone" by its port,
 * "use offline" is a setting of Windows; the others nobody tells the spooler.
 * @typedef {{
 *   kind: 'none' | 'fault' | 'gone' | 'setting' | 'unnoticed',
 *   prints: boolean,
 *   bits?: number, error?: number, extendedError?: number, detail?: string,
 * }} State `bits`: spooler status; `error`: DetectedErrorState; `detail`: the watch helper's word
 */

const fault = (bits, error, extendedError, detail, prints = false) => ({
  kind: 'fault',
  prints,
  bits,
  error,
  extendedError,
  detail,
})

/** @type {Record<string, State>} */
const states = {
  ready: { kind: 'none', prints: true },
  'low paper': fault(0x40, 3, 3, 'paper_problem', true),
  /** it waits for other paper than it has */
  'wrong paper': fault(0x40, 3, 3, 'paper_problem'),
  'out of paper': fault(0x10, 4, 4, 'no_paper'),
  'low toner': fault(0x20000, 5, 5, 'toner_low', true),
  'out of toner': fault(0x40000, 6, 6, 'no_toner'),
  'door open': fault(0x400000, 7, 7, 'door_open'),
  jam: fault(0x8, 8, 8, 'paper_jam'),
  'output full': fault(0x800, 11, 10, 'output_bin_full'),
  'needs service': fault(0x100000, 10, 9, 'service_requested'),
  'unknown fault': fault(0x2, 1, 1, 'printer_error'),
  'switched off': { kind: 'gone', prints: false },
  'cable pulled': { kind: 'gone', prints: false },
  'set offline': { kind: 'setting', prints: false },
  /** the PC that shares the printer is away */
  'host away': { kind: 'unnoticed', prints: false },
  /** its device was taken off this PC; the printer is still listed */
  removed: { kind: 'unnoticed', prints: false },
  /** the printer was deleted in Windows */
  uninstalled: { kind: 'unnoticed', prints: false },
}

/** @param {string} name @returns {State} */
function stateOf(name) {
  if (Object.hasOwn(states, name)) return states[name]
  throw new Error(`a printer cannot be "${name}"; there are: ${Object.keys(states).join(', ')}`)
}

/** A printer whose port does not let anybody in prints nothing either. */
const canPrint = ({ state, answers }) => stateOf(state).prints && !answers

module.exports = { ATTRIBUTE, STATUS, canPrint, stateOf, states }
