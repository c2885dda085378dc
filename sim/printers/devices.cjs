// The device layer: one node for each printer that Windows lists, one more for each device on USB or
// WSD. A node outlives its device as a phantom.
const { createHash } = require('node:crypto')
const { noticed } = require('./noticed.cjs')

const PHANTOM = 45

const node = (Class, name, id, isPresent) => ({
  FriendlyName: name,
  Name: name,
  Status: isPresent ? 'OK' : 'Unknown',
  Problem: isPresent ? 0 : PHANTOM,
  ConfigManagerErrorCode: isPresent ? 0 : PHANTOM,
  Class,
  PNPClass: Class,
  InstanceId: id,
  DeviceID: id,
  Present: isPresent,
})

// A device is called as its driver calls it, whatever name the printer was given since.
/** Printers on a TCP/IP port and those of other PCs have no device here. */
const enumerators = { usb: 'USBPRINT', wsd: 'SWD\\DAFWSDPROVIDER' }

/** @param {{ setup: any, queue: any }} printer @param {number} now */
const deviceIsGone = ({ setup, queue }, now) =>
  setup.connection in enumerators && noticed('device', setup, queue, now) !== 'ready'

/** @param {import('./spooler.cjs').Shop} shop */
function pnpNodes({ now, printers }) {
  return printers.flatMap((printer) => {
    const { name, driver, port, connection, device = driver, earlierPorts = [] } = printer.setup
    const id = createHash('sha1').update(name).digest('hex').slice(0, 12).toUpperCase()
    const own = node('PrintQueue', name, `SWD\\PRINTENUM\\{${id}}`, true)
    if (!(connection in enumerators)) return [own]
    const model = driver.replace(/\W+/g, '_').toUpperCase()
    const pathOn = (at) => `${enumerators[connection]}\\${model}\\7&${id}&0&${at}`
    return [
      own,
      ...earlierPorts.map((at) => node('Printer', device, pathOn(at), false)),
      node('Printer', device, pathOn(port), !deviceIsGone(printer, now)),
    ]
  })
}

module.exports = { deviceIsGone, pnpNodes }
