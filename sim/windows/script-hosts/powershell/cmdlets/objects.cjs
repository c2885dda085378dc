// Cmdlets that choose from what comes through the pipeline.
const { NotSimulated } = require('../../not-simulated.cjs')
const { applyBinary, toNumber } = require('../operators.cjs')
const { callMethod, getMember } = require('../members.cjs')
const {
  findKey,
  Hashtable,
  isTrue,
  itemsOf,
  PsObject,
  ScriptBlock,
  toText,
} = require('../values.cjs')

/**
 * Each name is both a switch of Where-Object and, once lower-cased, the operator given to
 * applyBinary, so an entry needs to be known there too.
 */
const COMPARISONS =
  'EQ NE GT LT GE LE Like NotLike Match NotMatch Contains NotContains In NotIn CEQ CNE'.split(' ')

/** A property as Select-Object names it: a name, or @{ Name = …; Expression = … }. */
function readProperty(chosen, { invoke }) {
  if (!(chosen instanceof Hashtable)) {
    const name = toText(chosen)
    // A name with *, ? or [ would stand for several properties, which a single name and value pair
    // cannot carry.
    if (/[*?[]/.test(name)) throw new NotSimulated(`choosing properties by the pattern ${name}`)
    return {
      name,
      nameIn: (item) => realName(item, name),
      valueIn: (item) => getMember(item, name),
    }
  }
  // Builds on get giving null for an absent key: the first spelling with a value wins, so Name
  // goes before Label.
  const part = (...names) => names.map((name) => chosen.get(name)).find((one) => one !== null)
  const name = toText(part('Name', 'n', 'Label', 'l'))
  const expression = part('Expression', 'e')
  const valueIn = (item) => {
    if (!(expression instanceof ScriptBlock)) return getMember(item, toText(expression))
    const found = invoke(expression, item)
    // No output becomes null, one object stands for itself, and several stay together as a list in
    // the one property.
    return found.length > 1 ? found : (found[0] ?? null)
  }
  return { name, nameIn: () => name, valueIn }
}

/** The property keeps the letter case that the object gives it. */
const realName = (item, name) =>
  (item instanceof PsObject && findKey(item.properties, name)) || name

module.exports = {
  'Where-Object': {
    positional: ['FilterScript', 'Value'],
    named: ['Property'],
    switches: [...COMPARISONS, 'Not'],
    run: ({ args, input = [], invoke }) => {
      const test = args.FilterScript
      if (test instanceof ScriptBlock) {
        return input.filter((item) => {
          const found = invoke(test, item)
          return isTrue(found.length > 1 ? found : found[0])
        })
      }
      // In the short form `Where-Object Status -EQ Stopped` the property's name takes the first
      // position, so it arrives as FilterScript and Stopped as Value.
      const name = toText(args.Property ?? test)
      // Without a comparison switch this is undefined, and the property's own value is then tested
      // for truth.
      const operator = COMPARISONS.find((one) => args[one])
      const passes = (item) => {
        const value = getMember(item, name)
        return operator ? applyBinary(operator.toLowerCase(), value, args.Value ?? null) : value
      }
      // Unequal booleans keep the item, so Not turns the outcome round: a passing item with Not
      // gives true !== true and is dropped.
      return input.filter((item) => isTrue(passes(item)) !== Boolean(args.Not))
    },
  },
  'ForEach-Object': {
    positional: ['Process'],
    named: ['Begin', 'End', 'MemberName'],
    run: ({ args, input = [], invoke }) => {
      const { Begin, End, Process = args.MemberName } = args
      const each = (item) => {
        if (Process instanceof ScriptBlock) return invoke(Process, item)
        const name = toText(Process)
        // A member that reads as null or undefined is tried as a method without arguments. A list
        // that comes back is spread into single objects.
        return itemsOf(getMember(item, name) ?? callMethod(item, name, []))
      }
      // The input is already a complete list, so Begin runs once before the first item and End
      // once after the last, both with null as the item.
      return [
        ...(Begin ? invoke(Begin, null) : []),
        ...input.flatMap(each),
        ...(End ? invoke(End, null) : []),
      ]
    },
  },
  'Select-Object': {
    positional: ['Property'],
    named: ['ExpandProperty', 'First', 'Last', 'Skip', 'InputObject'],
    run: (call) => {
      const { args } = call
      // Skip is applied before First: of 1 to 10, Skip 2 and First 3 leave 3, 4 and 5.
      const all = (call.input ?? itemsOf(args.InputObject)).slice(toNumber(args.Skip ?? 0))
      const first = args.First === undefined ? all : all.slice(0, toNumber(args.First))
      const items = args.Last === undefined ? first : first.slice(-toNumber(args.Last))
      if (args.ExpandProperty) {
        // Puts out the bare values and spreads lists; Property is not looked at in this case.
        return items.flatMap((item) => itemsOf(getMember(item, toText(args.ExpandProperty))))
      }
      if (args.Property === undefined) return items
      const properties = itemsOf(args.Property).map((one) => readProperty(one, call))
      return items.map((item) => {
        // Names are worked out per item, as the letter case may differ between objects. When two
        // columns get the same name, the later value stays.
        const entries = properties.map((one) => [one.nameIn(item), one.valueIn(item)])
        return new PsObject('PSCustomObject', Object.fromEntries(entries))
      })
    },
  },
  'Sort-Object': {
    positional: ['Property'],
    switches: ['Descending'],
    run: ({ args, input = [] }) => {
      const key = (item) => (args.Property ? getMember(item, toText(args.Property)) : item)
      const order = (a, b) =>
        applyBinary('lt', key(a), key(b)) ? -1 : applyBinary('gt', key(a), key(b)) ? 1 : 0
      // Sorts a copy, so the caller's list keeps its order. Descending swaps the two sides instead
      // of reversing the result, which leaves equal items in their input order both ways.
      return [...input].sort((a, b) => (args.Descending ? order(b, a) : order(a, b)))
    },
  },
  'Measure-Object': {
    run: ({ input = [] }) => [new PsObject('PSCustomObject', { Count: input.length })],
  },
}
