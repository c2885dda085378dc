// The management data that scripts ask about printers, in either language: the classes with their
// fields, and queries over them.
const view = require('../../printers/windows-view.cjs')
const { NotSimulated } = require('./not-simulated.cjs')
const { WmiError } = require('./wmi-error.cjs')
const { parseQuery } = require('./wql.cjs')

/**
 * Field lists are split at single blanks, so a doubled blank would add a field with an empty name.
 */
const DEVICE =
  'Availability Caption ConfigManagerErrorCode ConfigManagerUserConfig CreationClassName Description DeviceID ErrorCleared ErrorDescription InstallDate LastErrorCode Name PNPDeviceID PowerManagementCapabilities PowerManagementSupported Status StatusInfo SystemCreationClassName SystemName'

/**
 * `fields` is what a query may name, even where no instance fills it in. `instances` is a function
 * so that each query sees the state of that moment.
 */
const CLASSES = {
  Win32_Printer: {
    fields: `${DEVICE} Attributes AvailableJobSheets AveragePagesPerMinute Capabilities CapabilityDescriptions CharSetsSupported Comment CurrentCapabilities CurrentCharSet CurrentLanguage CurrentMimeType CurrentNaturalLanguage CurrentPaperType Default DefaultCapabilities DefaultCopies DefaultLanguage DefaultMimeType DefaultNumberUp DefaultPaperType DefaultPriority DetectedErrorState Direct DoCompleteFirst DriverName EnableBIDI EnableDevQueryPrint ErrorInformation ExtendedDetectedErrorState ExtendedPrinterStatus Hidden HorizontalResolution JobCountSinceLastReset KeepPrintedJobs LanguagesSupported Local Location MarkingTechnology MaxCopies MaxNumberUp MaxSizeSupported MimeTypesSupported NaturalLanguagesSupported Network PaperSizesSupported PaperTypesSupported Parameters PortName PrinterPaperNames PrinterState PrinterStatus PrintJobDataType PrintProcessor Priority Published Queued RawOnly SeparatorFile ServerName Shared ShareName SpoolEnabled StartTime TimeOfLastReset UntilTime VerticalResolution WorkOffline`,
    // With the spooler stopped a printer query fails; it does not answer with an empty list.
    instances: () => {
      if (view.spooler() !== 'running') throw new WmiError('failed')
      return view.win32Printers()
    },
  },
  Win32_PnPEntity: {
    fields: `${DEVICE} ClassGuid CompatibleID HardwareID Manufacturer PNPClass Present Service`,
    // Devices that are not present are left out. Caption and PNPDeviceID are derived from Name and
    // DeviceID, but the device's own values win because they are spread last.
    instances: () =>
      view
        .pnpDevices()
        .filter(({ Present }) => Present)
        .map((device) => ({ Caption: device.Name, PNPDeviceID: device.DeviceID, ...device })),
  },
  Win32_Service: {
    fields:
      'AcceptPause AcceptStop Caption CheckPoint CreationClassName DelayedAutoStart Description DesktopInteract DisplayName ErrorControl ExitCode InstallDate Name PathName ProcessId ServiceSpecificExitCode ServiceType Started StartMode StartName State Status SystemCreationClassName SystemName TagId WaitHint',
    // Unlike the printers, the service still answers while it is stopped: `State` is the spooler's
    // state with a capital, as in "Running", and `Started` tells the same as a flag.
    instances: () => [
      {
        Name: 'Spooler',
        DisplayName: 'Print Spooler',
        Caption: 'Print Spooler',
        StartMode: 'Auto',
        Started: view.spooler() === 'running',
        State: view.spooler().replace(/^./, (first) => first.toUpperCase()),
        Status: 'OK',
      },
    ],
  },
}

/** @param {Record<string, unknown>} record @param {string} name in any letter case */
const findKey = (record, name) =>
  Object.keys(record).find((key) => key.toLowerCase() === name.toLowerCase())

/**
 * Carries a query out. Only fields that the class has can be asked for, and what a printer does not
 * tell is null.
 * @param {string} text
 * @returns {{ className: string, fields: string[], instances: Record<string, unknown>[] }}
 */
function queryWmi(text) {
  const { fields, className, tested, matches } = parseQuery(text)
  const name = findKey(CLASSES, className)
  // A class that is not in the table is reported as not simulated, whereas an unknown field of a
  // known class makes the query invalid.
  if (!name) throw new NotSimulated(`the class ${className}`)
  const known = Object.fromEntries(CLASSES[name].fields.split(' ').map((field) => [field, null]))
  // Brings a field to the spelling of the class: `select name from win32_printer` answers with the
  // key `Name`.
  const nameOf = (field) => findKey(known, field) ?? refuse()
  const chosen = fields === '*' ? Object.keys(known) : fields.map(nameOf)
  // Checks the fields of the condition up front, so that a wrong one is refused even if there are
  // no instances to test.
  tested.forEach(nameOf)
  // Filtering comes before the fields are picked, so a condition may test a field that is not
  // selected.
  const instances = CLASSES[name]
    .instances()
    .filter((one) => matches((field) => one[nameOf(field)] ?? null))
    .map((one) => Object.fromEntries(chosen.map((field) => [field, one[field] ?? null])))
  return { className: name, fields: chosen, instances }
}

const refuse = () => {
  throw new WmiError('invalidQuery')
}

/** @param {string} name "root\cimv2" in any of its spellings, or nothing */
function checkNamespace(name = '') {
  // `//./root/cimv2` becomes `\\.\root\cimv2`, and then loses the leading machine part. The
  // slashes must be turned first, as the last pattern knows backslashes only.
  const bare = name
    .toLowerCase()
    .replace(/\//g, '\\')
    .replace(/^\\\\[^\\]*\\/, '')
  if (!['', 'root\\cimv2'].includes(bare)) throw new WmiError('invalidNamespace')
}

module.exports = { checkNamespace, queryWmi }
