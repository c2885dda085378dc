// Cmdlets that write, and small helpers.
const { NotSimulated } = require('../../not-simulated.cjs')
const { PsError } = require('../errors.cjs')
const { toJson } = require('../json.cjs')
const { toNumber } = require('../operators.cjs')
const { castTo } = require('../casts.cjs')
const { useStatic } = require('../static-members.cjs')
const { itemsOf, TimeSpan, toText } = require('../values.cjs')

module.exports = {
  'Write-Output': {
    positional: ['InputObject'],
    // Even an empty pipeline wins over the argument, because only a missing input falls through to
    // InputObject.
    run: ({ args, input }) => input ?? itemsOf(args.InputObject),
  },
  // Without a console it is written where the output goes.
  'Write-Host': {
    positional: ['Object'],
    // The text goes straight to run.write, and void keeps the cmdlet from handing anything to the
    // next step.
    run: ({ args, run }) => void run.write(`${toText(args.Object)}\r\n`),
  },
  'Write-Warning': {
    positional: ['Message'],
    run: ({ args, run }) => {
      if (/^(silentlycontinue|ignore)$/i.test(run.preference('warningpreference'))) return
      run.write(
        `${run.say({ 'en-US': 'WARNING: ', 'zh-CN': '警告: ' })}${toText(args.Message)}\r\n`,
      )
    },
  },
  'Write-Error': {
    positional: ['Message'],
    run: ({ args, fail }) => {
      const id = 'Microsoft.PowerShell.Commands.WriteErrorException'
      // The category already names the cmdlet, so describeError finds no empty [] to fill in.
      fail(new PsError(toText(args.Message), { id, category: 'NotSpecified: (:) [Write-Error]' }))
    },
  },
  'Write-Verbose': { positional: ['Message'], run: () => {} },
  'Out-Null': { positional: ['InputObject'], run: () => {} },
  'Start-Sleep': {
    positional: ['Seconds'],
    named: ['Milliseconds'],
    // Milliseconds win when both are given. Seconds may be a fraction: 1.5 becomes 1500.
    run: ({ args, run }) =>
      run.sleep(toNumber(args.Milliseconds ?? toNumber(args.Seconds ?? 0) * 1000)),
  },
  'Get-Date': { run: () => [new Date()] },
  'New-TimeSpan': {
    positional: ['Start', 'End'],
    // Each end that is left out is the present moment. The difference is in milliseconds, so 10:00
    // to 10:05 gives 300000, and an End before Start gives a negative span.
    run: ({ args: { Start = new Date(), End = new Date() } }) => [
      new TimeSpan(End.getTime() - Start.getTime()),
    ],
  },
  'New-Object': {
    positional: ['TypeName', 'ArgumentList'],
    named: ['Property'],
    run: ({ args, run }) => {
      const type = toText(args.TypeName)
      // Has to come before the next check, which refuses all types but the two names for a custom
      // object.
      if (/^(system\.)?text\.utf8encoding$/i.test(type)) return [useStatic(run, type, 'new')]
      if (!/^ps(custom)?object$/i.test(type) || !args.Property) {
        throw new NotSimulated(`New-Object ${type}`)
      }
      return [castTo('pscustomobject', args.Property)]
    },
  },
  'ConvertTo-Json': {
    positional: ['InputObject'],
    named: ['Depth'],
    switches: ['Compress'],
    run: ({ args, input }) => {
      // An empty pipeline puts out no text at all, while a missing one goes on to InputObject.
      if (input?.length === 0) return []
      if (input?.some(Array.isArray)) {
        // This version may wrap such a list into an object with "value" and "Count".
        throw new NotSimulated('a list as one object before ConvertTo-Json (use -InputObject)')
      }
      // Nesting is limited to a depth of 2 unless the script asks for another.
      const options = { depth: toNumber(args.Depth ?? 2), isCompact: Boolean(args.Compress) }
      // One object stands alone, several become a list.
      const value = input ? (input.length === 1 ? input[0] : input) : args.InputObject
      // Wrapped in a list because a cmdlet returns the objects it puts out; the JSON is one text
      // among them.
      return [toJson(value, options)]
    },
  },
}
