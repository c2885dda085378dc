// Which argument of a command is for which parameter.
const { NotSimulated } = require('../not-simulated.cjs')
const { Hashtable } = require('./values.cjs')

/**
 * @typedef {{ positional?: string[], named?: string[], switches?: string[],
 *   aliases?: Record<string, string> }} Parameters `positional` ones can be named too
 */

const COMMON = ['ErrorAction', 'WarningAction', 'ErrorVariable']
const ALIASES = { ea: 'ErrorAction', wa: 'WarningAction', ev: 'ErrorVariable' }

/**
 * @param {string} command
 * @param {Parameters} parameters
 * @param {any[]} parts as the parser gives them
 * @param {(node: any) => unknown} evaluate
 * @returns {Record<string, any>} by the parameter's full name
 */
function bindArguments(command, parameters, parts, evaluate) {
  const { positional = [], named = [], switches = [], aliases = {} } = parameters
  const full = fullNames([...positional, ...named, ...switches, ...COMMON], {
    ...ALIASES,
    ...aliases,
  })
  const bound = {}
  const free = []
  const bind = (written, value) => {
    const name = full(written)
    if (!name) throw new NotSimulated(`the parameter -${written} of ${command}`)
    bound[name] = value
  }
  for (let at = 0; at < parts.length; at++) {
    const { name, value } = parts[at]
    if (value?.kind === 'splat') {
      const given = evaluate({ kind: 'variable', name: value.name })
      if (!(given instanceof Hashtable)) throw new NotSimulated('splatting a list')
      for (const [key, one] of Object.entries(given.entries)) bind(key, one)
    } else if (name === undefined) free.push(evaluate(value))
    else if (value !== undefined) bind(name, evaluate(value))
    else if (switches.includes(full(name) ?? '')) bind(name, true)
    else bind(name, evaluate(parts[++at]?.value ?? { kind: 'literal', value: null }))
  }
  for (const name of positional) if (!(name in bound) && free.length > 0) bound[name] = free.shift()
  if (free.length > 0) throw new NotSimulated(`${command} with so many arguments`)
  return bound
}

/** A name may be cut short while it still fits one parameter only. */
function fullNames(names, aliases) {
  const fits = (test) => names.filter((name) => test(name.toLowerCase()))
  return (/** @type {string} */ written) => {
    const word = written.toLowerCase()
    const exact = fits((name) => name === word)[0] ?? aliases[word]
    const begun = fits((name) => name.startsWith(word))
    return exact ?? (begun.length === 1 ? begun[0] : undefined)
  }
}

module.exports = { bindArguments }
