// Printers, their jobs, their devices and the spooler.
const view = require('../../../../printers/windows-view.cjs')
const { PsError } = require('../errors.cjs')
const { toNumber, wildcard } = require('../operators.cjs')
const { EnumValue, itemsOf, PsObject, toText } = require('../values.cjs')

/**
 * Texts by language. PsError takes its plain message from en-US, so that entry has to be there in
 * each such table.
 */
const SPOOLER_AWAY = {
  'en-US': 'The spooler service is not reachable. Ensure the spooler service is running.',
  'zh-CN': '无法访问后台打印程序服务。请确保后台打印程序服务正在运行。',
}
const NO_PRINTER = {
  'en-US': 'The specified printer was not found.',
  'zh-CN': '找不到指定的打印机。',
}
const NO_JOB = {
  'en-US': 'The specified print job was not found.',
  'zh-CN': '找不到指定的打印作业。',
}

/**
 * The empty [] in the category is the place where describeError puts the name of the failing
 * command.
 */
const printError = (texts, code) =>
  new PsError(texts, { id: `HRESULT ${code}`, category: 'NotSpecified: (:) []' })

/** Does something with the spooler, or fails because it is away. */
const withSpooler = (act) => (call) => {
  // The state is asked for at each call and not when the table is built. A spooler that is only
  // starting or stopping counts as away too.
  if (view.spooler() === 'running') return act(call)
  call.fail(printError(SPOOLER_AWAY, '0x800706ba'))
}

/**
 * The keys are single bits of the printer's state, so several of them can hold at once.
 */
const STATES = {
  1: 'Paused',
  2: 'Error',
  8: 'PaperJam',
  16: 'PaperOut',
  64: 'PaperProblem',
  128: 'Offline',
  1024: 'Printing',
  2048: 'OutputBinFull',
  131072: 'TonerLow',
  262144: 'NoToner',
  1048576: 'UserIntervention',
  4194304: 'DoorOpen',
}

/** @param {number} bits */
function printerStatus(bits) {
  // Number-like keys are walked in ascending order, so the names come from the lowest bit up: 144
  // is 16 + 128 and gives "PaperOut, Offline".
  const names = Object.entries(STATES).flatMap(([bit, name]) => (bits & Number(bit) ? [name] : []))
  // Bits without a name show only when no known bit is set: 4 alone gives "4", but 20 gives
  // "PaperOut". The raw number is kept beside the text.
  return new EnumValue(names.join(', ') || (bits === 0 ? 'Normal' : String(bits)), bits)
}

/**
 * JobCount asks the view for the jobs of each printer, and a printer whose jobs it cannot give
 * counts as 0.
 */
const printerObject = (printer) =>
  new PsObject('MSFT_Printer', {
    Name: printer.Name,
    ComputerName: toText(printer.ServerName),
    Type: printer.Network ? new EnumValue('Connection', 1) : new EnumValue('Local', 0),
    DriverName: printer.DriverName,
    PortName: printer.PortName,
    Shared: printer.Shared,
    ShareName: toText(printer.ShareName),
    Comment: toText(printer.Comment),
    Location: toText(printer.Location),
    PrinterStatus: printerStatus(printer.PrinterState),
    JobCount: view.printJobs(printer.Name)?.length ?? 0,
  })

/**
 * Joins the status text and its bits into one value and copies the other fields. Remove-PrintJob
 * later reads PrinterName and Id from this object.
 */
const jobObject = ({ JobStatus, JobStatusBits, ...job }) =>
  new PsObject('MSFT_PrintJob', { ...job, JobStatus: new EnumValue(JobStatus, JobStatusBits) })

/**
 * A code that is not listed here is shown as its number.
 */
const PROBLEMS = {
  0: 'CM_PROB_NONE',
  10: 'CM_PROB_FAILED_START',
  22: 'CM_PROB_DISABLED',
  24: 'CM_PROB_DEVICE_NOT_THERE',
  28: 'CM_PROB_FAILED_INSTALL',
  43: 'CM_PROB_FAILED_POST_START',
  45: 'CM_PROB_PHANTOM',
}

/**
 * Problem comes after the spread so that it replaces the raw number with a named value.
 */
const deviceObject = (device) =>
  new PsObject('Win32_PnPEntity', {
    ...device,
    Problem: new EnumValue(PROBLEMS[device.Problem] ?? String(device.Problem), device.Problem),
  })

/** Objects of which a property fits one of the patterns asked for; a fixed name that none has fails. */
function choose(objects, property, wanted, { fail }, error) {
  if (wanted === undefined) return objects
  // The result follows the order of the patterns, and an object that fits two of them comes twice.
  // A pattern with * or ? that fits nothing gives an empty result without an error.
  return itemsOf(wanted).flatMap((one) => {
    const found = objects.filter((object) =>
      wildcard(toText(one)).test(toText(object.get(property))),
    )
    if (found.length === 0 && !/[*?]/.test(toText(one))) fail(error(toText(one)))
    return found
  })
}

/**
 * Takes the property first and the value later, because choose calls its error maker with nothing
 * but the value.
 */
const noDevice = (property) => (value) =>
  new PsError(
    `No matching Win32_PnPEntity objects found by CIM query for instances with the ${property} "${value}".`,
    {
      id: `CmdletizationQuery_NotFound_${property}`,
      category: `ObjectNotFound: (${value}:String) []`,
    },
  )

/** The jobs that a printer's name, or printers from the pipeline, and an id choose. */
function findJobs({ args, input, fail }) {
  const printers = input ?? itemsOf(args.PrinterObject)
  // A printer's name as an argument wins over printer objects, whether these come by the pipeline
  // or by PrinterObject.
  const names = args.PrinterName ? [args.PrinterName] : printers.map((one) => one.get('Name'))
  return names.flatMap((name) => {
    const jobs = view.printJobs(toText(name))
    if (!jobs) fail(printError(NO_PRINTER, '0x80070709'))
    // An unknown printer adds no jobs, and without an ID all jobs of the printer are taken.
    if (!jobs || args.ID === undefined) return jobs ?? []
    // The comparison is strict, so an ID given as the text "3" has to become a number first.
    const found = jobs.filter(({ Id }) => Id === toNumber(args.ID))
    if (found.length === 0) fail(printError(NO_JOB, '0x80070057'))
    return found
  })
}

/**
 * Get-PrintJob takes this as it stands; Remove-PrintJob shares the positions and adds InputObject
 * to the named ones.
 */
const JOB = { positional: ['PrinterName', 'ID'], named: ['PrinterObject'] }
/**
 * The keys have to be the very words that view.spooler() returns, as Get-Service looks its status
 * up here.
 */
const SERVICE_STATES = {
  running: new EnumValue('Running', 4),
  stopped: new EnumValue('Stopped', 1),
  'start pending': new EnumValue('StartPending', 2),
  'stop pending': new EnumValue('StopPending', 3),
}

module.exports = {
  'Get-Printer': {
    positional: ['Name'],
    run: withSpooler((call) => {
      const printers = view.win32Printers().map(printerObject)
      return choose(printers, 'Name', call.args.Name, call, () =>
        printError(NO_PRINTER, '0x80070709'),
      )
    }),
  },
  'Get-PrintJob': { ...JOB, run: withSpooler((call) => findJobs(call).map(jobObject)) },
  'Remove-PrintJob': {
    positional: JOB.positional,
    named: ['PrinterObject', 'InputObject'],
    run: withSpooler((call) => {
      // Jobs from the pipeline come first, then InputObject, then a search by printer and id. The
      // search result is turned into objects because the loop reads it with get.
      const jobs = call.input ?? call.args.InputObject ?? findJobs(call).map(jobObject)
      for (const job of itemsOf(jobs)) {
        const isFound = view.removePrintJob(job.get('PrinterName'), job.get('Id'))
        // A job may have gone since it was listed, and the error is then raised for that job
        // alone.
        if (!isFound) call.fail(printError(NO_JOB, '0x80070057'))
      }
    }),
  },
  'Get-PnpDevice': {
    positional: ['InstanceId'],
    named: ['Class', 'FriendlyName', 'Status'],
    switches: ['PresentOnly'],
    run: (call) => {
      const { args } = call
      // Devices that are not present stay in the list unless PresentOnly is set.
      const devices = view.pnpDevices().filter(({ Present }) => Present || !args.PresentOnly)
      // Each filter narrows what the one before left over. A FriendlyName that exists only in
      // another Class therefore counts as not found.
      return ['InstanceId', 'Class', 'FriendlyName', 'Status'].reduce(
        (left, property) => choose(left, property, args[property], call, noDevice(property)),
        devices.map(deviceObject),
      )
    },
  },
  'Get-Service': {
    positional: ['Name'],
    run: (call) => {
      // Not wrapped in withSpooler, since the service has to be reported while it is stopped as
      // well.
      const spooler = new PsObject('ServiceController', {
        Name: 'Spooler',
        DisplayName: 'Print Spooler',
        Status: SERVICE_STATES[view.spooler()],
        StartType: new EnumValue('Automatic', 2),
      })
      return choose([spooler], 'Name', call.args.Name, call, (name) => {
        const text = `Cannot find any service with service name '${name}'.`
        const category = `ObjectNotFound: (${name}:String) [Get-Service]`
        return new PsError(text, { id: 'NoServiceFoundForGivenName', category })
      })
    },
  },
}
