// The values of PowerShell beside those of JavaScript: flags, numbers, texts, arrays, Date and null.
const { NotSimulated } = require('../not-simulated.cjs')
const { numberText } = require('../number-text.cjs')

/** The entry of a record by its name in any letter case. @param {Record<string, unknown>} record */
const findKey = (record, name) =>
  Object.keys(record).find((key) => key.toLowerCase() === String(name).toLowerCase())

/** An object with properties: an instance of a class, or one that a script put together. */
class PsObject {
  /** @param {string} type @param {Record<string, any>} properties */
  constructor(type, properties) {
    this.type = type
    this.properties = properties
  }

  has(name) {
    return findKey(this.properties, name) !== undefined
  }

  get(name) {
    return this.properties[findKey(this.properties, name) ?? ''] ?? null
  }
}

/** What a script writes as @{ name = value }. */
class Hashtable {
  /** @param {Record<string, unknown>} [entries] */
  constructor(entries = {}) {
    this.entries = entries
  }

  get(name) {
    return this.entries[findKey(this.entries, name) ?? ''] ?? null
  }

  set(name, value) {
    this.entries[findKey(this.entries, name) ?? String(name)] = value
  }
}

/** A number with a name: shown by name, but a number in JSON. */
class EnumValue {
  /** @param {string} name @param {number} number */
  constructor(name, number) {
    this.name = name
    this.number = number
  }
}

class TimeSpan {
  /** @param {number} ms */
  constructor(ms) {
    this.ms = ms
  }
}

class ScriptBlock {
  /** @param {any} node */
  constructor(node) {
    this.node = node
  }
}

const two = (number) => String(number).padStart(2, '0')

/** @param {Date} date the same in every language */
const dateText = (date) =>
  `${two(date.getMonth() + 1)}/${two(date.getDate())}/${date.getFullYear()} ${two(date.getHours())}:${two(date.getMinutes())}:${two(date.getSeconds())}`

/** @param {unknown} value @returns {string} as in a text in double quotes */
function toText(value) {
  if (value === null || value === undefined) return ''
  if (typeof value === 'boolean') return value ? 'True' : 'False'
  if (Number.isSafeInteger(value)) return String(value)
  if (typeof value === 'number') return numberText(value)
  if (typeof value === 'string') return value
  if (Array.isArray(value)) return value.map(toText).join(' ')
  if (value instanceof Date) return dateText(value)
  if (value instanceof EnumValue) return value.name
  if (value instanceof ScriptBlock) return value.node.text
  if (value instanceof Hashtable) return 'System.Collections.Hashtable'
  if (value instanceof PsObject) return objectText(value)
  throw new NotSimulated(`the text of ${typeName(value)}`)
}

/** @param {PsObject} object */
function objectText({ type, properties }) {
  if (type === 'ErrorRecord') return properties.Exception.properties.Message
  if (type !== 'PSCustomObject') throw new NotSimulated(`the text of a whole ${type}`)
  const parts = Object.entries(properties).map(([name, value]) => `${name}=${toText(value)}`)
  return `@{${parts.join('; ')}}`
}

/** @param {unknown} value */
function isTrue(value) {
  if (Array.isArray(value)) return value.length === 1 ? isTrue(value[0]) : value.length > 1
  if (value instanceof EnumValue) return value.number !== 0
  return Boolean(value)
}

/** @param {unknown} value */
function typeName(value) {
  if (Array.isArray(value)) return 'Object[]'
  if (value instanceof Date) return 'DateTime'
  if (value instanceof PsObject) return value.type
  const names = { string: 'String', boolean: 'Boolean' }
  if (typeof value === 'number') return Number.isInteger(value) ? 'Int32' : 'Double'
  return names[typeof value] ?? value?.constructor?.name ?? 'null'
}

/** The items that a value hands on: those of a list, none of nothing. @returns {unknown[]} */
function itemsOf(value) {
  if (value === undefined || value === null) return []
  return Array.isArray(value) ? value : [value]
}

module.exports = {
  EnumValue,
  findKey,
  Hashtable,
  isTrue,
  itemsOf,
  PsObject,
  ScriptBlock,
  TimeSpan,
  toText,
  typeName,
}
