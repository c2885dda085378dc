// Management data by either family of cmdlets.
const { checkNamespace, queryWmi } = require('../../wmi.cjs')
const { WmiError } = require('../../wmi-error.cjs')
const { PsError } = require('../errors.cjs')
const { itemsOf, PsObject, toText } = require('../values.cjs')

const hex = (code) => `0x${code.toString(16)}`

/** @param {string} name @param {(error: WmiError) => string} idOf */
const instances =
  (name, idOf) =>
  ({ args, fail }) => {
    const { ClassName, Filter, Query, Namespace, Property } = args
    const where = Filter === undefined ? '' : ` WHERE ${toText(Filter)}`
    const query = Query ? toText(Query) : `SELECT * FROM ${toText(ClassName)}${where}`
    const chosen = itemsOf(Property).map((one) => toText(one).toLowerCase())
    try {
      checkNamespace(toText(Namespace))
      if (chosen.length > 0 && !chosen.includes('*')) {
        queryWmi(`SELECT ${chosen.join()} FROM ${toText(ClassName)}`)
      }
      const found = queryWmi(query)
      return found.instances.map((one) => {
        const isLeft = ([field]) => chosen.length === 0 || chosen.includes(field.toLowerCase())
        return new PsObject(found.className, Object.fromEntries(Object.entries(one).filter(isLeft)))
      })
    } catch (error) {
      if (!(error instanceof WmiError)) throw error
      fail(
        new PsError(error.texts, { id: idOf(error), category: `InvalidArgument: (:) [${name}]` }),
      )
    }
  }

module.exports = {
  'Get-CimInstance': {
    positional: ['ClassName'],
    named: ['Filter', 'Query', 'Namespace', 'Property', 'OperationTimeoutSec'],
    run: instances('Get-CimInstance', ({ code }) => `HRESULT ${hex(code)},GetCimInstanceCommand`),
  },
  'Get-WmiObject': {
    positional: ['ClassName', 'Property'],
    named: ['Filter', 'Query', 'Namespace'],
    aliases: { class: 'ClassName' },
    run: instances('Get-WmiObject', () => 'GetWMIManagementException,GetWmiObjectCommand'),
  },
}
