/** All these end a text in single quotes. */
const SINGLE_QUOTES = /['\u2018-\u201b]/g

/** A text as PowerShell's literal, whatever it holds. */
export const quoted = (text: string) => `'${text.replace(SINGLE_QUOTES, '$&$&')}'`

const ENTITIES: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" }

/** Started with an encoded script, PowerShell wraps its errors in XML, together with its progress. */
export function powerShellErrors(stderr: string) {
  if (!stderr.includes('#< CLIXML')) return stderr
  return [...stderr.matchAll(/<S S="Error">([^<]*)<\/S>/g)]
    .map(([, text = '']) => text)
    .join('')
    .replace(/_x([\dA-F]{4})_/gi, (_all, code) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/&(lt|gt|amp|quot|apos);/g, (_all, name) => ENTITIES[name] ?? '')
}
