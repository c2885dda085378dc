// The faults of VBScript by number, in the words of the language's own messages.
const TEXTS = {
  5: ['Invalid procedure call or argument', '无效的过程调用或参数'],
  9: ['Subscript out of range', '下标越界'],
  11: ['Division by zero', '被零除'],
  13: ['Type mismatch', '类型不匹配'],
  53: ['File not found', '文件未找到'],
  58: ['File already exists', '文件已存在'],
  62: ['Input past end of file', '输入超出文件尾'],
  70: ['Permission denied', '没有权限'],
  76: ['Path not found', '路径未找到'],
  91: ['Object variable not set', '对象变量未设置'],
  92: ['For loop not initialized', 'For 循环未初始化'],
  94: ['Invalid use of Null', '无效使用 Null'],
  424: ['Object required', '缺少对象'],
  429: ["ActiveX component can't create object", 'ActiveX 部件不能创建对象'],
  438: ["Object doesn't support this property or method", '对象不支持此属性或方法'],
  450: [
    'Wrong number of arguments or invalid property assignment',
    '错误的参数个数或无效的参数属性值',
  ],
  451: ['Object not a collection', '对象不是集合'],
  500: ['Variable is undefined', '变量未定义'],
  501: ['Illegal assignment', '非法赋值'],
  1002: ['Syntax error', '语法错误'],
  1010: ['Expected identifier', '缺少标识符'],
  1023: ['Expected expression', '缺少表达式'],
  1024: ['Expected statement', '缺少语句'],
  1025: ['Expected end of statement', '语句未结束'],
  1032: ['Invalid character', '无效字符'],
  1033: ['Unterminated string constant', '未结束的字符串常量'],
  1041: ['Name redefined', '名称重定义'],
  1044: ['Cannot use parentheses when calling a Sub', '调用 Sub 时不能使用圆括号'],
}

/** A fault while the script runs, which `On Error Resume Next` steps over. */
class ScriptError extends Error {
  /**
   * @param {number} number
   * @param {string} [detail] the name that the message ends with
   * @param {{ description?: string | Record<string, string>, source?: string }} [own]
   */
  constructor(number, detail, own = {}) {
    super(`error ${number} ${detail ?? ''}`)
    this.number = number
    this.detail = detail
    this.own = own
  }

  /** @param {(texts: Record<string, string>) => string} say */
  describe(say) {
    const { description } = this.own
    if (description !== undefined) {
      return typeof description === 'string' ? description : say(description)
    }
    const text = textOf(this.number, say)
    return this.detail ? `${text}: '${this.detail}'` : text
  }

  /** @param {(texts: Record<string, string>) => string} say */
  source(say) {
    const own = {
      'en-US': 'Microsoft VBScript runtime error',
      'zh-CN': 'Microsoft VBScript 运行时错误',
    }
    return this.own.source ?? say(own)
  }
}

/** A fault that keeps the whole script from starting. */
class CompileError extends Error {
  /** @param {number | string} what a number of the table, or the sign that is missing */
  constructor(what, { line, column }) {
    super(`compilation error ${what} at ${line}, ${column}`)
    this.what = what
    this.line = line
    this.column = column
  }

  /** @param {(texts: Record<string, string>) => string} say */
  describe(say) {
    const text =
      typeof this.what === 'number'
        ? textOf(this.what, say)
        : say({ 'en-US': `Expected '${this.what}'`, 'zh-CN': `缺少 '${this.what}'` })
    const own = {
      'en-US': 'Microsoft VBScript compilation error',
      'zh-CN': 'Microsoft VBScript 编译器错误',
    }
    return `${say(own)}: ${text}`
  }
}

function textOf(number, say) {
  const [english, chinese] = TEXTS[number]
  return say({ 'en-US': english, 'zh-CN': chinese })
}

module.exports = { CompileError, ScriptError }
