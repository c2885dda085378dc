const { PsObject, toText } = require('./values.cjs')

/** An error of a script or cmdlet. */
class PsError extends Error {
  /**
   * @param {string | Record<string, string>} message
   * @param {{ id?: string, category?: string, isFatal?: boolean, value?: unknown }} [nature]
   * `isFatal`: outside of `try` it ends the script, not only its statement
   */
  constructor(
    message,
    { id = 'RuntimeException', category = 'InvalidOperation: (:) []', isFatal = false, value } = {},
  ) {
    super(typeof message === 'string' ? message : message['en-US'])
    this.texts = typeof message === 'string' ? { 'en-US': message } : message
    this.id = id
    this.category = category
    this.isFatal = isFatal
    this.value = value
    /** @type {{ command?: string, start: number, end: number } | undefined} */
    this.place = undefined
  }
}

/** What `$_` is in a catch block. @param {PsError} error @param {(texts: any) => string} say */
function errorRecord(error, say) {
  const Message = say(error.texts)
  return new PsObject('ErrorRecord', {
    Exception: new PsObject('Exception', { Message }),
    TargetObject: error.value ?? null,
    FullyQualifiedErrorId: error.id,
  })
}

/** @param {unknown} value what a script throws */
const thrown = (value) =>
  new PsError(toText(value) || 'ScriptHalted', {
    id: toText(value),
    category: `OperationStopped: (${toText(value)}:String) []`,
    isFatal: true,
    value,
  })

/**
 * An error as the console shows it.
 * @param {PsError | import('./source.cjs').ParseError} error
 * @param {string} source @param {(texts: any) => string} say
 */
function describeError(error, source, say) {
  const { start, end, command } = error.place ?? { start: error.at ?? 0, end: (error.at ?? 0) + 1 }
  const before = source.slice(0, start).split('\n')
  const line = source.split('\n')[before.length - 1].replace(/\r$/, '')
  const column = before.at(-1).length + 1
  const marked = Math.max(1, Math.min(end - start, line.length - column + 1))
  const at = say({
    'en-US': `At line:${before.length} char:${column}`,
    'zh-CN': `所在位置 行:${before.length} 字符: ${column}`,
  })
  const category = (error.category ?? 'ParserError: (:) []').replace('[]', `[${command ?? ''}]`)
  const name = error.category ? 'Exception' : 'ParentContainsErrorRecordException'
  const message = `${command ? `${command} : ` : ''}${say(error.texts)}`
  const place = [at, `+ ${line}`, `+ ${' '.repeat(column - 1)}${'~'.repeat(marked)}`]
  return [
    // A script that cannot be read tells the place first.
    ...(error.category ? [message, ...place] : [...place, message]),
    `    + CategoryInfo          : ${category}, ${name}`,
    `    + FullyQualifiedErrorId : ${error.id}`,
    ' ',
  ]
}

module.exports = { describeError, errorRecord, PsError, thrown }
