/**
 * Messages between a page and the main process are copies of plain data. These two functions write and
 * read them as text, keeping what JSON loses. They also run inside the pages, so each is complete in itself.
 */
export function pack(value: unknown): string {
  // Each value JSON cannot carry becomes an object with the key "$" naming its kind; for example
  // NaN becomes { $: 'number', value: 'NaN' }, where JSON alone would write null. A kind added
  // here needs its counterpart in decode.
  const encode = (item: unknown): unknown => {
    if (item === undefined) return { $: 'undefined' }
    if (typeof item === 'bigint') return { $: 'bigint', value: String(item) }
    if (typeof item === 'number' && !Number.isFinite(item)) return { $: 'number', value: `${item}` }
    if (item === null || typeof item !== 'object') return item
    if (Array.isArray(item)) return item.map(encode)
    if (item instanceof Date) return { $: 'date', value: item.getTime() }
    if (item instanceof Error) return { $: 'error', value: [item.name, item.message, item.stack] }
    if (item instanceof Map) return { $: 'map', value: [...item].map(encode) }
    if (item instanceof Set) return { $: 'set', value: [...item].map(encode) }
    if (item instanceof ArrayBuffer || ArrayBuffer.isView(item)) {
      // A view may cover just a part of its buffer, so its offset and length pick out its own
      // bytes. The kind of view is not kept: unpack returns a Uint8Array.
      const bytes = ArrayBuffer.isView(item)
        ? new Uint8Array(item.buffer, item.byteOffset, item.byteLength)
        : new Uint8Array(item)
      let text = ''
      for (const byte of bytes) text += String.fromCharCode(byte)
      return { $: 'bytes', value: btoa(text) }
    }
    const copy = Object.fromEntries(Object.entries(item).map(([key, part]) => [key, encode(part)]))
    // A record with a "$" of its own would pass for a marker, so it is wrapped: { $: 'x' } becomes
    // { $: 'record', value: { $: 'x' } }.
    return '$' in copy ? { $: 'record', value: copy } : copy
  }
  let copy: unknown
  try {
    // Throws on functions and symbols, which JSON.stringify would silently drop.
    copy = structuredClone(value)
  } catch {
    throw new Error('An object could not be cloned.')
  }
  return JSON.stringify(encode(copy))
}

export function unpack(text: string): unknown {
  // Decodes the values without looking at "$" on the record itself, which is how a wrapped record
  // gets its own "$" back.
  const parts = (record: object) =>
    Object.fromEntries(Object.entries(record).map(([key, part]) => [key, decode(part)]))
  const decode = (item: unknown): unknown => {
    if (item === null || typeof item !== 'object') return item
    if (Array.isArray(item)) return item.map(decode)
    if (!('$' in item)) return parts(item)
    const { $: kind, value } = item as { $: string; value: never }
    if (kind === 'undefined') return undefined
    if (kind === 'bigint') return BigInt(value)
    if (kind === 'number') return Number(value)
    if (kind === 'date') return new Date(value)
    if (kind === 'error') {
      const [name, message, stack] = value as string[]
      return Object.assign(new Error(message), { name, stack })
    }
    // The pairs were encoded as arrays of two, so decoding the list yields what the Map
    // constructor takes.
    if (kind === 'map') return new Map(decode(value) as [unknown, unknown][])
    if (kind === 'set') return new Set(decode(value) as unknown[])
    if (kind === 'bytes') return Uint8Array.from(atob(value), (char) => char.charCodeAt(0))
    return parts(value)
  }
  return decode(JSON.parse(text))
}
