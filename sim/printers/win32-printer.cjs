// A printer as an instance of Win32_Printer.
const { noticed } = require('./noticed.cjs')
const { ATTRIBUTE, STATUS, stateOf } = require('./states.cjs')

/** The spooler's own view of a printer: its status bits and its attributes. */
function spoolerFlags({ setup, queue }, now, isDefault = false) {
  const state = stateOf(noticed('status', setup, queue, now))
  const isPrinting = queue.jobs.some(({ isOut, printed }) => !isOut && printed > 0)
  const isOffline = noticed('spooler', setup, queue, now) !== 'ready'
  const has = {
    default: isDefault,
    network: setup.isRemote,
    local: !setup.isRemote,
    shared: setup.isRemote || Boolean(setup.shareName),
    bidirectional: setup.tellsWhenIdle,
    workOffline: isOffline,
  }
  return {
    status:
      (isPrinting ? STATUS.printing : 0) |
      (queue.isPaused ? STATUS.paused : 0) |
      (state.bits ?? (state.kind === 'gone' ? STATUS.offline : 0)),
    attributes: Object.keys(has).reduce((all, name) => all | (has[name] ? ATTRIBUTE[name] : 0), 0),
    state,
  }
}

/** PrinterStatus and ExtendedPrinterStatus share their first numbers. */
const IDLE = { PrinterStatus: 3, ExtendedPrinterStatus: 2, Status: 'Unknown' }
const PRINTING = { PrinterStatus: 4, ExtendedPrinterStatus: 4, Status: 'Unknown' }
const PAUSED = { PrinterStatus: 1, ExtendedPrinterStatus: 8, Status: 'Degraded' }
const FAULTY = { PrinterStatus: 1, ExtendedPrinterStatus: 1, Status: 'Error' }
const OFFLINE = { PrinterStatus: 7, ExtendedPrinterStatus: 7, Status: 'Error' }

/** @param {{ setup: any, queue: any }} printer */
function win32Printer(printer, { now, hostname, defaultPrinter }) {
  const { setup, queue } = printer
  const isDefault = setup.name === defaultPrinter
  const { status, attributes, state } = spoolerFlags(printer, now, isDefault)
  const isOffline = noticed('record', setup, queue, now) !== 'ready'
  const server = setup.isRemote ? `\\\\${setup.host}` : null
  const summary =
    state.kind === 'gone'
      ? OFFLINE
      : !state.prints
        ? FAULTY
        : status & STATUS.paused
          ? PAUSED
          : status & STATUS.printing
            ? PRINTING
            : IDLE
  return {
    Name: setup.name,
    DeviceID: setup.name,
    Caption: setup.name,
    CreationClassName: 'Win32_Printer',
    DriverName: setup.driver,
    PortName: setup.port,
    ServerName: server,
    ShareName: setup.shareName ?? (setup.isRemote ? setup.name.split('\\').at(-1) : null),
    SystemName: server ?? hostname,
    Default: isDefault,
    Local: !setup.isRemote,
    Network: setup.isRemote,
    Shared: Boolean(attributes & ATTRIBUTE.shared),
    WorkOffline: isOffline,
    ...summary,
    PrinterState: status,
    DetectedErrorState: state.error ?? (state.kind === 'gone' ? 9 : 0),
    ExtendedDetectedErrorState: state.extendedError ?? 0,
    Attributes: (attributes & ~ATTRIBUTE.workOffline) | (isOffline ? ATTRIBUTE.workOffline : 0),
    EnableBIDI: Boolean(attributes & ATTRIBUTE.bidirectional),
    Hidden: false,
    KeepPrintedJobs: false,
    SpoolEnabled: true,
    PrintProcessor: 'winprint',
    PrintJobDataType: 'RAW',
    HorizontalResolution: 600,
    VerticalResolution: 600,
    PrinterPaperNames: setup.papers,
    Comment: setup.comment ?? null,
    Location: setup.location ?? null,
  }
}

module.exports = { spoolerFlags, win32Printer }
