// The management service as scripts reach it: GetObject("winmgmts:…") and WbemScripting.SWbemLocator.
const { NotSimulated } = require('../not-simulated.cjs')
const { checkNamespace, queryWmi } = require('../wmi.cjs')
const { WmiError } = require('../wmi-error.cjs')
const { ScriptError } = require('./errors.cjs')
const { HostObject } = require('./host-object.cjs')
const { toText, toWhole } = require('./values.cjs')

const RETURN_AT_ONCE = 16
const FORWARD_ONLY = 32

/** Turns an answer of the service into an error of the script. */
function ask(source, act) {
  try {
    return act()
  } catch (error) {
    if (!(error instanceof WmiError)) throw error
    throw new ScriptError(error.code | 0, undefined, { description: error.texts, source })
  }
}

/**
 * @param {string} moniker "winmgmts:{options}!\\computer\namespace", most of it optional
 * @param {(name: string, asked: string) => void} checkFault
 */
function bindManagement(moniker, checkFault) {
  const [, path] = /^winmgmts:(?:\{[^}]*\}!?)?(.*)$/i.exec(moniker) ?? []
  if (path === undefined) throw new NotSimulated(`GetObject("${moniker}")`)
  if (path.includes(':')) throw new NotSimulated(`an instance by its path, ${path}`)
  return connect(path, checkFault)
}

function locator(checkFault) {
  return new HostObject('SWbemLocator', {
    ConnectServer: (server = '.', namespace = '') => {
      if (!['', '.', 'localhost'].includes(toText(server)))
        throw new NotSimulated('another computer')
      return connect(toText(namespace), checkFault)
    },
  })
}

function connect(namespace, checkFault) {
  checkFault('winmgmts', namespace)
  ask('SWbemLocator', () => checkNamespace(namespace))
  const query = (text, flags) => {
    checkFault('winmgmts', text)
    return resultOf(() => ask('SWbemObjectSet', () => queryWmi(text)), flags)
  }
  return new HostObject('SWbemServicesEx', {
    ExecQuery: (text, language = 'WQL', flags = RETURN_AT_ONCE) => {
      if (toText(language).toUpperCase() !== 'WQL') throw new ScriptError(5)
      return query(toText(text), toWhole(flags))
    },
    InstancesOf: (name, flags = RETURN_AT_ONCE) =>
      query(`SELECT * FROM ${toText(name)}`, toWhole(flags)),
    // Scripts set it out of habit; on their own PC it changes nothing.
    Security_: new HostObject('SWbemSecurity', { ImpersonationLevel: 3 }),
  })
}

/** Faults of a query show when its result is first looked at, unless the caller waits for it. */
function resultOf(carryOut, flags) {
  let found = flags & RETURN_AT_ONCE ? undefined : carryOut()
  let isUsedUp = false
  const look = () => {
    if (isUsedUp) ask('SWbemObjectSet', refuse)
    found ??= carryOut()
    return found.instances.map((instance) => instanceObject(instance))
  }
  const items = () => {
    const all = look()
    isUsedUp = Boolean(flags & FORWARD_ONLY)
    return all
  }
  const members = {
    get Count() {
      return flags & FORWARD_ONLY ? ask('SWbemObjectSet', refuse) : look().length
    },
    ItemIndex: (index) => {
      const item = look()[toWhole(index)]
      if (!item) throw new ScriptError(0x80041002 | 0, undefined, { source: 'SWbemObjectSet' })
      return item
    },
  }
  return new HostObject('SWbemObjectSet', members, { items })
}

/** @returns {never} */
function refuse() {
  throw new WmiError('invalidOperation')
}

const METHODS =
  /^(.*_|addprinterconnection|cancelalljobs|pause|printtestpage|renameprinter|reset|resume|setdefaultprinter|setpowerstate|startservice|stopservice|enable|disable)$/i
const lacks = (name) => !METHODS.test(name)

/** It has the fields that the query chose, and no others. */
function instanceObject(instance) {
  const properties = Object.entries(instance).map(
    ([Name, Value]) => new HostObject('SWbemProperty', { Name, Value }, { standard: 'Value' }),
  )
  const item = (name) =>
    properties.find((one) => one.get('Name').toLowerCase() === toText(name).toLowerCase()) ??
    ask('SWbemPropertySet', refuse)
  const members = {
    Item: item,
    get Count() {
      return properties.length
    },
  }
  const Properties_ = new HostObject('SWbemPropertySet', members, {
    standard: 'Item',
    items: () => properties,
  })
  return new HostObject('SWbemObjectEx', { ...instance, Properties_ }, { lacks })
}

module.exports = { bindManagement, locator }
