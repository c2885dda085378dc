/*
 * Checks that the Chinese reasons found in the main process's sources can be told in four other
 * languages. While the module loads, the listed sources are parsed and their Chinese literals
 * gathered, so a new message in them is tested without being entered here. The tests pass that
 * list through `inOwnWords`, bare and wrapped, and hold single cases against fixed wording. The
 * language is shared state, set back after each test.
 */
import fs from 'node:fs'
import path from 'node:path'
import ts from 'typescript'
import { beforeEach, expect, test } from 'vitest'
import { LOCKED } from '../src/shared/pdf-composer/locked'
import { ensureLocale, showLocale, t } from './i18n'
import { inOwnWords } from './reasons'
import { setUpPage } from './test-tools/test-page'

const OTHERS = ['zh-HK', 'en-US', 'ja-JP', 'ko-KR'] as const
beforeEach(async () => {
  await setUpPage()
  await Promise.all(OTHERS.map(ensureLocale))
  return () => showLocale('zh-CN')
})

/** What these files of the main process say of a printer, a file or an update can come to stand on the board. */
const SPEAKERS = [
  ...['verdicts', 'watch-check', 'legacy-check', 'not-found', 'printer-check', 'windows-probe'],
  ...['status-confirmation', 'status-verdicts', 'watch-probe', 'decision', 'error-text'],
  ...['gate-probe', 'network-printer', 'offline-evidence', 'file-fault', 'finalize-tasks'],
]
/** Here they speak to the operation log, or let an order pass. */
const ASIDE =
  /log|warn|note|letPass|cannotTell|^(text|tag|item|progress|finding|effect|advice|device)$/i
/** How a healthy printer is, and titles of log lines. */
const NO_REASONS = ['空闲', '打印中', '预热中', '其他状态但硬件无错误', '[Watch信源]'].concat([
  '非有效PDF文件',
  '预检未通过',
])

const sources = fs.readdirSync('src', { recursive: true, encoding: 'utf8' })
/**
 * A name that is not found becomes a path such as "src/no decision.ts", and reading it throws
 * while the module loads: a renamed source cannot drop out unnoticed.
 */
const fileOf = (name: string) =>
  path.join('src', sources.find((file) => path.basename(file) === `${name}.ts`) ?? `no ${name}.ts`)

/** Its Chinese texts, with a 7 for each value in them. */
function textsOf(file: string): string[] {
  const texts: string[] = []
  const visit = (node: ts.Node) => {
    const name =
      (ts.isCallExpression(node) && node.expression.getText()) ||
      ((ts.isVariableDeclaration(node) || ts.isPropertyAssignment(node)) && node.name.getText())
    // Returning skips the whole subtree, so the arguments of console.warn(…) are not visited. The
    // bracketed words of ASIDE must be the whole name, the others match anywhere in it.
    if (name && ASIDE.test(name)) return
    // `缺${n}张` is gathered as 缺7张. Its pieces are no string literals of their own, so visiting the
    // children adds just what stands inside the ${…}.
    const text = ts.isTemplateExpression(node)
      ? node.head.text + node.templateSpans.map(({ literal }) => `7${literal.text}`).join('')
      : ts.isStringLiteralLike(node) && node.text
    if (text && /\p{Script=Han}/u.test(text) && !NO_REASONS.includes(text)) texts.push(text)
    ts.forEachChild(node, visit)
  }
  visit(ts.createSourceFile(file, fs.readFileSync(file, 'utf8'), ts.ScriptTarget.Latest, true))
  return texts
}
const reasons = [
  ...new Set(SPEAKERS.map(fileOf).flatMap(textsOf)),
  '打印机已在 Windows 中暂停，请在 Windows 中恢复打印',
]

/** Where a reason can stand. */
const FORMS = [
  (reason: string) => reason,
  (reason: string) => `${reason}（打印机处于异常监控中，等待恢复检测）`,
  (reason: string) => `合并打印失败：${reason}`,
  (reason: string) => `${t('main.status.itemFailed')}：${reason}`,
]

test.each(OTHERS)('whatever the main process says is told in the words of %s', (language) => {
  showLocale(language)
  // Had the scan found next to nothing, the checks below would pass on an empty list.
  expect(reasons.length).toBeGreaterThan(60)
  // An entry here has no words in ui/reason-words.ts yet.
  expect(reasons.filter((reason) => inOwnWords(reason) === reason)).toEqual([])
  for (const reason of reasons) {
    const words = inOwnWords(reason)
    expect(words).not.toMatch(/[{}]/)
    for (const form of FORMS) {
      // What is wrapped around the reason has to vanish, while the printer's name in 【】 stays.
      expect(inOwnWords(form(reason))).toBe(words)
      expect(inOwnWords(`【柜台-HP】：${form(reason)}`)).toBe(`【柜台-HP】：${words}`)
    }
  }
})

test('in Chinese it stays as the cloud and the records have it', () => {
  for (const reason of reasons) {
    for (const form of FORMS) expect(inOwnWords(form(reason))).toBe(form(reason))
  }
})

/**
 * The rows call this after showLocale: `translated` finds the opening words only in the language
 * now shown, and swaps in the Chinese ones before it looks for a reason.
 */
const damaged = (reason: string) => t('main.terr.pdfCorrupted', { reason })
test.each<[string, () => string, string]>([
  ['paper', () => '缺纸，请放入纸张', 'Out of paper. Add paper.'],
  ['another PC, by its name', () => '共享打印机的主机"FRONT-2"未开机或已断网', 'The PC "FRONT-2" '],
  ['a broken document', () => damaged('没有页面'), 'The file is damaged or too large. Ask '],
  ['a locked document', () => damaged(LOCKED['en-US']), 'The file is locked. Ask the customer '],
  ['something new', () => '打印头过热', '打印头过热'],
  [
    'a file whose name holds a sign',
    () => 'File is empty: C:\\订单 7\\盖章.pdf',
    'File is empty: 盖章.pdf',
  ],
  ['files of another PC', () => 'open \\\\NAS\\a b\\1.pdf, D:\\2.pdf', 'open 1.pdf, 2.pdf'],
])('what somebody reads in English: %s', (_, reason, words) => {
  showLocale('en-US')
  expect(inOwnWords(reason())).toContain(words)
})

// For HP the host becomes 网络打印机 before the search, and that reason has words even in Chinese. A
// name that begins with two backslashes is a shared printer: the text is searched as it came, and
// in Chinese stays unchanged.
test.each([
  ['\\\\FRONT-2\\HP', 'zh-CN', '共享打印机宿主"192.168.1.20"未开机或网络不可达'],
  ['HP', 'zh-CN', '打印机未开机或未联网，请检查打印机的电源和网线'],
  ['HP', 'en-US', 'The printer is off or not on the network. Check its power and network cable.'],
])('what does not answer at the address of %s is told in %s', (printer, language, words) => {
  showLocale(language)
  expect(inOwnWords('共享打印机宿主"192.168.1.20"未开机或网络不可达', printer)).toBe(words)
})
