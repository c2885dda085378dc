import { isRecord } from '../shared/checked-values'
import type { Frame } from './types'

/** No order needs more. Some thousand levels can be read, but never be written to a file again. */
const DEEPEST = 100

/** Nothing for a text that is JSON, but no object. */
export function parseFrame(text: string): Frame | undefined {
  const value: unknown = JSON.parse(text)
  if (value === null) throw new Error('null')
  if (!isRecord(value)) return undefined
  // One bad frame among the missed ones must not cost the others.
  if (Array.isArray(value.messages)) value.messages = value.messages.filter(isStorable)
  else if (!isStorable(value)) throw new Error('nested too deep')
  return value
}

const isStorable = (value: unknown) => !isDeeperThan(DEEPEST, value)

/** Looks at every value of every frame, and makes no lists for it. */
function isDeeperThan(levels: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  if (levels < 0) return true
  for (const name in value) {
    if (isDeeperThan(levels - 1, value[name as never])) return true
  }
  return false
}
