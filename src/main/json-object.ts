import fs from 'node:fs'

/** The JSON object that a small state file holds; an empty one when there is none or it is damaged. */
export function readJsonObject(file: string): Record<string, unknown> {
  try {
    const value = JSON.parse(fs.readFileSync(file, 'utf8'))
    return value && typeof value === 'object' && !Array.isArray(value) ? value : {}
  } catch {
    return {}
  }
}
