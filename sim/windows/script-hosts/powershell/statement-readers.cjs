// The statements that begin with a word of their own. `code` stands right behind that word.
const { NotSimulated } = require('../not-simulated.cjs')
const { ParseError } = require('./source.cjs')
const { readVariable } = require('./texts.cjs')

/**
 * Parser.statement picks the entry by the word in lower case, having moved code.at past the word
 * and the blanks behind it. The `kind` of the returned node is what Run.statements later uses to
 * choose how to run it.
 */
const STATEMENTS = {
  if: (code) => {
    // Properties are evaluated in the order written, and both calls move code.at, so the condition
    // must stay before the body.
    const branches = [{ condition: code.condition(), body: code.block() }]
    let otherwise = []
    while (true) {
      const before = code.at
      code.skipLines()
      if (code.take(/elseif\b/iy)) {
        code.skipBlanks()
        branches.push({ condition: code.condition(), body: code.block() })
      } else if (code.take(/else\b/iy)) {
        otherwise = code.block()
        break
      } else {
        // No further branch follows, so the skipped line ends are given back. Otherwise
        // statementsUntil would find the next statement directly behind this one, with no
        // separator, and fail.
        code.at = before
        break
      }
    }
    return { kind: 'if', branches, otherwise }
  },
  foreach: (code) => {
    const opened = code.at
    if (!code.takeSign('(')) code.failAtToken()
    code.skipBlanks()
    const variable = readVariable(code) ?? code.failAtToken()
    code.skipBlanks()
    if (!code.take(/in\b/iy)) code.failAtToken()
    code.skipBlanks()
    // A whole pipeline is read, so the list may also come from a command.
    const list = code.pipeline()
    code.expectClosing(')', opened)
    return { kind: 'foreach', variable, list, body: code.block() }
  },
  while: (code) => ({ kind: 'while', condition: code.condition(), body: code.block() }),
  try: (code) => {
    const body = code.block()
    const handlers = []
    let last
    while (true) {
      const before = code.at
      code.skipLines()
      if (code.take(/catch\b/iy)) {
        code.skipLines()
        if (code.is('[')) throw new NotSimulated('catch for one type of error')
        handlers.push(code.block())
      } else if (code.take(/finally\b/iy)) last = code.block()
      else {
        // Gives back the line ends, as in `if`, for the separator check.
        code.at = before
        break
      }
    }
    // Either block is enough; with only a finally, `handler` is undefined.
    if (handlers.length === 0 && !last) {
      const texts = {
        'en-US': 'The Try statement is missing its Catch or Finally block.',
        'zh-CN': 'Try 语句缺少自己的 Catch 或 Finally 块。',
      }
      throw new ParseError(texts, 'MissingCatchOrFinally', code.at)
    }
    return { kind: 'try', body, handler: handlers[0], last }
  },
  function: (code) => {
    const [name] = code.take(/[\p{L}_][\w-]*/uy) ?? code.failAtToken()
    code.skipLines()
    const parameters = code.is('(') ? code.parameters() : []
    code.skipLines()
    const opened = code.at
    if (!code.takeSign('{')) code.failAtToken()
    const block = code.scriptBlock(opened)
    // Parameters in parentheses before the body replace those of a param block inside it; without
    // them, the param block's stay.
    if (parameters.length > 0) block.parameters = parameters
    // Run.command looks functions up by their name in lower case.
    return { kind: 'function', name: name.toLowerCase(), block }
  },
  throw: (code) => ({ kind: 'throw', value: code.optionalPipeline() }),
  return: (code) => ({ kind: 'return', value: code.optionalPipeline() }),
  exit: (code) => ({ kind: 'exit', value: code.optionalPipeline() }),
  break: () => ({ kind: 'leave', what: 'break' }),
  continue: () => ({ kind: 'leave', what: 'continue' }),
  ...Object.fromEntries(
    [
      'for',
      'do',
      'until',
      'switch',
      'trap',
      'data',
      'class',
      'enum',
      'using',
      'param',
      'begin',
      'process',
      'end',
      'filter',
      'workflow',
    ].map((word) => [
      word,
      () => {
        // Without an entry the word would be read as the name of a command. The throw comes while
        // reading, so parseScript returns nothing and not even earlier statements run.
        throw new NotSimulated(`the statement ${word}`)
      },
    ]),
  ),
}

module.exports = { STATEMENTS }
