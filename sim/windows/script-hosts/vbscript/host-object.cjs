const { NotSimulated } = require('../not-simulated.cjs')
const { ScriptError } = require('./errors.cjs')

/** An object that scripts use. They name its members in any letter case. */
class HostObject {
  /**
   * @param {string} type
   * @param {Record<string, any>} members functions are methods, all others are properties
   * @param {{ standard?: string, items?: () => Iterable<unknown>, lacks?: (name: string) => boolean }}
   * [nature] `standard` names the member that stands for the object itself; `lacks` tells the members
   * that the object does not have on Windows either
   */
  constructor(type, members, { standard, items, lacks = () => false } = {}) {
    this.type = type
    this.members = members
    this.standardName = standard
    this.items = items
    this.lacks = lacks
  }

  /** @param {string} name */
  find(name) {
    const key = Object.keys(this.members).find((one) => one.toLowerCase() === name.toLowerCase())
    if (key) return key
    if (this.lacks(name)) throw new ScriptError(438, name)
    throw new NotSimulated(`${this.type}.${name}`)
  }

  /** @param {string} name @param {unknown[]} [args] */
  get(name, args = []) {
    const key = this.find(name)
    const { value } = Object.getOwnPropertyDescriptor(this.members, key) ?? {}
    if (typeof value === 'function') return value(...args)
    if (args.length === 0) return this.members[key]
    const found = this.members[key]
    if (found instanceof HostObject) return found.standard(args)
    throw new ScriptError(450, name)
  }

  /** @param {string} name @param {unknown} value */
  set(name, value) {
    const key = this.find(name)
    const { set, writable } = Object.getOwnPropertyDescriptor(this.members, key) ?? {}
    if (!set && (!writable || typeof this.members[key] === 'function')) {
      throw new ScriptError(438, name)
    }
    this.members[key] = value
  }

  /** @param {unknown[]} [args] */
  standard(args) {
    if (!this.standardName) throw new ScriptError(438)
    return this.get(this.standardName, args)
  }
}

module.exports = { HostObject }
