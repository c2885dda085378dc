import { currentLocale, t } from './i18n'
import { REASONS } from './reason-words'

/** A reason can stand behind what it has caused: 打印失败：缺纸，请放入纸张 */
const SIGNS = REASONS.map(
  ([{ source }, words]) => [new RegExp(`(?:^|[：:] ?)(?:${source})`), words] as const,
)

/** A customer's file is known by its name: the folders before it fill the line. */
const FOLDERS = /(?:\b[a-z]:|\\\\[^\\]+)\\(?:[^\\:*?"<>|]+\\)*/gi

/** Said of whatever does not answer at a printer's address: the printer itself, unless a PC shares it. */
const HOST_IS_OFF = /(?:共享打印机(?:的主机|宿主)(?:"[^"]*")?|宿主电脑)(?=未开机)/

/**
 * Why an order fails or a printer stands still, as whoever stands there can use it. The cloud and the records
 * have it in Chinese; one that is not known stays as it is. It can begin with the printer's name: 【HP】：…
 */
export function inOwnWords(
  reason: string,
  /** as it is installed: a shared one begins with its PC's name */
  printer?: string,
): string {
  const [, name = '', told = ''] = /^(【[^】]+】：)?(.*)$/s.exec(reason) ?? []
  const isShared = !printer || printer.startsWith('\\\\')
  const cause = isShared ? told : told.replace(HOST_IS_OFF, '网络打印机')
  return name + (translated(cause) ?? told.replace(FOLDERS, ''))
}

function translated(told: string): string | undefined {
  // What is broken in a document is said in the language of that day, and why in Chinese.
  const cause = told.replace(t('main.terr.pdfCorrupted', { reason: '' }), 'PDF文件损坏：')
  for (const [sign, words] of SIGNS) {
    const found = sign.exec(cause)
    if (!found) continue
    const text: string | undefined = words[currentLocale() as keyof typeof words]
    return text?.replace(/\{(\w+)\}/g, (_, name) => found.groups?.[name] ?? '')
  }
  return undefined
}
