import { readJsonFile } from '../shared/state-file'

/** The JSON object that a small state file holds; an empty one when there is none or it is damaged. */
export function readJsonObject(file: string): Record<string, unknown> {
  const reading = readJsonFile(file)
  const value = reading.state === 'read' ? reading.value : undefined
  return value && typeof value === 'object' && !Array.isArray(value) ? { ...value } : {}
}
