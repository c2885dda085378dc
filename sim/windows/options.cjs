/**
 * Reads the options of a command, in any letter case. One that isn't simulated fails by its name.
 * @param {string[]} args
 * @param {{ values?: string[], flags?: string[] }} known options with and without a value
 * @returns {Record<string, any>}
 */
function readOptions(args, { values = [], flags = [] }) {
  const options = {}
  for (let at = 0; at < args.length; at++) {
    const name = args[at].toLowerCase()
    if (flags.includes(name)) options[name] = true
    else if (values.includes(name)) options[name] = args[++at]
    else throw new Error(`${args[at]} is not simulated`)
  }
  return options
}

module.exports = { readOptions }
