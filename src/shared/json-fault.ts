const WORD = /(?:-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?|true|false|null)(?![\w.+-])/y

/** What may stand next, by the name of the place. */
type Place = 'value' | 'first item' | 'key' | 'first key' | 'colon' | 'end of value'

/**
 * Tells where a text stops being JSON: the place of its first wrong token, or its length when it is
 * only cut short. The parser's own message often quotes the text in place of saying where.
 */
export function findJsonFault(text: string): number {
  const open: string[] = []
  let place = 'value' as Place
  let at = 0
  while (true) {
    while (at < text.length && ' \t\r\n'.includes(text.charAt(at))) at++
    const sign = text.charAt(at)
    const container = open.at(-1)
    if (!sign) return at
    if (place === 'colon') {
      if (sign !== ':') return at
      place = 'value'
      at++
    } else if (place === 'end of value' && sign === ',' && container) {
      place = container === '{' ? 'key' : 'value'
      at++
    } else if (sign === '}' || sign === ']') {
      const mayClose = place === 'end of value' || place === 'first item' || place === 'first key'
      if (!mayClose || container !== (sign === '}' ? '{' : '[')) return at
      open.pop()
      place = 'end of value'
      at++
    } else if (place === 'end of value') {
      return at
    } else if (sign === '"') {
      const end = endOfString(text, at)
      if (end < 0) return at
      place = place === 'key' || place === 'first key' ? 'colon' : 'end of value'
      at = end
    } else if (place === 'key' || place === 'first key') {
      return at
    } else if (sign === '{' || sign === '[') {
      open.push(sign)
      place = sign === '{' ? 'first key' : 'first item'
      at++
    } else {
      WORD.lastIndex = at
      if (!WORD.test(text)) return at
      place = 'end of value'
      at = WORD.lastIndex
    }
  }
}

function endOfString(text: string, start: number) {
  for (let at = start + 1; at < text.length; at++) {
    if (text[at] === '\\') at++
    else if (text[at] === '"') return at + 1
    else if (text.charCodeAt(at) < 0x20) return -1
  }
  return text.length
}
