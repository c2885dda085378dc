import path from 'node:path'
import { type JsonReading, readJsonFile } from './state-file'

/** The root of the application's own files: two folders above the built program, as above this source. */
export const APPLICATION_ROOT = path.join(import.meta.dirname, '../..')

/** Each try lasts 0.7 s. Right after an installation a scanner can take its time over every new file. */
const MOST_TRIES = 40

type Members = Record<string, unknown>

/**
 * A small settings file that ships with the application. A copy beside the installation wins value by
 * value, so a deployment can be changed without a new build. Undefined when there is no sound copy. It
 * fails when a copy is held to the end, or damaged and `mustBeSound`: what that copy says is unknown.
 * `asBuilt` leaves out the copy beside the installation.
 */
export function readPackagedJson(
  name: string,
  { mustBeSound = false, asBuilt = false } = {},
): Members | undefined {
  const { resourcesPath } = process as { resourcesPath?: string }
  const folders = resourcesPath && !asBuilt ? [APPLICATION_ROOT, resourcesPath] : [APPLICATION_ROOT]
  const copies = folders.flatMap((folder) => {
    const file = path.join(folder, name)
    const reading = readPatiently(file)
    if (reading.state === 'missing') return []
    if (reading.state === 'locked') throw new Error(`${file} is held: ${reading.error.message}`)
    if (reading.state === 'read' && isGroup(reading.value)) return [reading.value]
    const damage = reading.state === 'damaged' ? reading.damage : `${name} holds no settings`
    if (mustBeSound) throw new Error(`${folder}: ${damage}`)
    console.error('[Config] Left out:', folder, damage)
    return []
  })
  return copies.length ? copies.reduce(merge) : undefined
}

function readPatiently(file: string): JsonReading {
  for (let tries = 1; tries < MOST_TRIES; tries++) {
    const reading = readJsonFile(file)
    if (reading.state !== 'locked') return reading
  }
  return readJsonFile(file)
}

/** What is a group of values stays one, whatever the other copy puts in its place. */
function merge(own: Members, beside: Members): Members {
  const merged = { ...own }
  for (const [name, value] of Object.entries(beside)) {
    const present = own[name]
    if (!isGroup(present)) merged[name] = value
    else if (isGroup(value)) merged[name] = merge(present, value)
  }
  return merged
}

const isGroup = (value: unknown): value is Members =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
