// The objects that the script host gives to a script: WScript, CreateObject and GetObject.
const { NotSimulated } = require('../not-simulated.cjs')
const { ScriptError } = require('./errors.cjs')
const { fileSystem } = require('./files.cjs')
const { HostObject } = require('./host-object.cjs')
const { bindManagement, locator } = require('./management.cjs')
const { Quit } = require('./run.cjs')
const { toText, toWhole } = require('./values.cjs')

/**
 * @typedef {{ file: string, args: string[], codePage: number,
 *   environment: Record<string, string | undefined>, output: { stdout: string, stderr: string },
 *   fault: (name: string, asked: string) => { stderr?: string } | undefined,
 *   sleep: (ms: number) => void }} Host
 */

/** @param {Host} host */
function hostObjects(host) {
  const { file, args, output } = host
  const checkFault = (name, asked) => {
    const fault = host.fault(name, asked)
    if (fault) throw new ScriptError(0x80041001 | 0, undefined, { description: fault.stderr ?? '' })
  }
  const create = (name) => {
    const id = toText(name)
    const make = CREATED[id.toLowerCase()]
    if (!make) throw new NotSimulated(`CreateObject("${id}")`)
    return make(host, checkFault)
  }
  const stream = (name) => {
    const write = (text = '') => {
      output[name] += echoed(text)
    }
    return new HostObject('TextStream', {
      Write: write,
      WriteLine: (text = '') => write(`${echoed(text)}\r\n`),
      WriteBlankLines: (lines) => write('\r\n'.repeat(toWhole(lines))),
    })
  }
  const WScript = new HostObject('IHost_Class', {
    Echo: (...values) => {
      output.stdout += `${values.map(echoed).join(' ')}\r\n`
    },
    StdOut: stream('stdout'),
    StdErr: stream('stderr'),
    Quit: (code = 0) => {
      throw new Quit(toWhole(code))
    },
    Sleep: (ms) => host.sleep(toWhole(ms)),
    Arguments: argumentList(args),
    ScriptFullName: file,
    ScriptName: file.replace(/^.*[\\/]/, ''),
    Name: 'Windows Script Host',
    Version: '5.812',
    CreateObject: create,
  })
  return {
    WScript,
    CreateObject: create,
    GetObject: (moniker) => bindManagement(toText(moniker), checkFault),
  }
}

/** @param {unknown} value */
function echoed(value) {
  // It comes out as -1 or True, depending on the way.
  if (typeof value === 'boolean') throw new NotSimulated('writing a bare flag (use CStr)')
  return value === null ? 'null' : toText(value)
}

function argumentList(args) {
  const item = (at) => {
    const found = args[toWhole(at)]
    if (found === undefined) throw new ScriptError(9)
    return found
  }
  const members = { Item: item, Count: args.length, length: args.length }
  return new HostObject('IArguments2', members, { standard: 'Item', items: () => args })
}

const CREATED = {
  'scripting.filesystemobject': fileSystem,
  'wbemscripting.swbemlocator': (_host, checkFault) => locator(checkFault),
  'wscript.shell': ({ environment }) =>
    new HostObject('IWshShell3', {
      ExpandEnvironmentStrings: (text) =>
        toText(text).replace(/%([^%]+)%/g, (all, name) => environment[name] ?? all),
    }),
}

module.exports = { hostObjects }
