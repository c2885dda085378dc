/**
 * Gives the refusals of the management service one error type, whose kind picks the code, the id
 * and the wording in two languages.
 */
const ERRORS = {
  failed: { code: 0x80041001, id: 'WBEM_E_FAILED', en: 'Generic failure', zh: '一般性故障' },
  invalidNamespace: {
    code: 0x8004100e,
    id: 'WBEM_E_INVALID_NAMESPACE',
    en: 'Invalid namespace',
    zh: '无效命名空间',
  },
  invalidOperation: {
    code: 0x80041016,
    id: 'WBEM_E_INVALID_OPERATION',
    en: 'Invalid operation',
    zh: '无效操作',
  },
  invalidQuery: {
    code: 0x80041017,
    id: 'WBEM_E_INVALID_QUERY',
    en: 'Invalid query',
    zh: '无效查询',
  },
}

/** What the management service answers instead of data. */
class WmiError extends Error {
  /** @param {keyof typeof ERRORS} kind */
  constructor(kind) {
    // The code is unsigned, 2147749889 for `failed`; `| 0` turns it into the signed 32-bit number.
    const { code, id, en, zh } = ERRORS[kind]
    super(en)
    this.code = code
    this.id = id
    this.texts = { 'en-US': en, 'zh-CN': zh }
  }
}

module.exports = { WmiError }
