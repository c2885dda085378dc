import type { CloudId } from '../../src/shared/records/cloud'
import { isOn } from '../is-on'

const isWord = (value: unknown): value is CloudId =>
  typeof value === 'string' || typeof value === 'number'

/**
 * Reads what stored records and the cloud tell: some put numbers, null or whole objects where a screen shows a
 * text. Of several names the first counts whose value is text or number, and not empty.
 */
export function readerOf(record: object) {
  const source = record as Record<string, unknown>
  const id = (...names: string[]) => {
    for (const name of names) {
      const value = source[name]
      if (value && isWord(value)) return value
    }
    return undefined
  }
  const word = (...names: string[]) => {
    const found = id(...names)
    return found === undefined ? undefined : String(found)
  }
  const count = (...names: string[]) => Number(id(...names)) || undefined
  const isSet = (...names: string[]) => names.some((name) => isOn(source[name]))
  return { id, word, count, isSet }
}

const isRecord = (value: unknown) => typeof value === 'object' && value !== null

/** What is no list holds nothing. */
export const recordsIn = <Entry>(list: Entry[] | undefined): Entry[] =>
  Array.isArray(list) ? list.filter(isRecord) : []
