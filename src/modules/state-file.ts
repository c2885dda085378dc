import fs from 'node:fs'
import path from 'node:path'
import { findJsonFault } from './json-fault'

/** The file functions used here; a test may hand in a disk that fails or forgets. */
export type Disk = Pick<
  typeof fs,
  | 'copyFileSync'
  | 'existsSync'
  | 'mkdirSync'
  | 'readFileSync'
  | 'renameSync'
  | 'rmSync'
  | 'writeFileSync'
> & { promises: Pick<typeof fs.promises, 'rename' | 'rm' | 'writeFile'> }

/** Pauses in milliseconds between the tries of a rename: 2 s in all. */
const PAUSES = [10, 20, 40, 80, 150, 200, 300, 400, 400, 400]
/** A synchronous write holds up the whole program, so it gives up early. */
const SHORT_PAUSES = PAUSES.slice(0, 3)

/**
 * Replaces a state file whole: whenever the power fails, its old or its new text is there.
 * Fails with the error of the step that failed; the old text then stays. One write at a time for a
 * file, since all writes of it share one temporary name.
 */
export async function writeStateFile(file: string, text: string, disk: Disk = fs) {
  const written = `${file}.tmp`
  try {
    // Without the flush a power cut leaves a file of the right length that is full of zeros.
    await disk.promises.writeFile(written, text, { flush: true })
    await renameOverHeldFile(written, file, disk)
  } catch (error) {
    await disk.promises.rm(written, { force: true }).catch(() => {})
    throw error
  }
}

async function renameOverHeldFile(from: string, to: string, disk: Disk) {
  for (const pause of PAUSES) {
    try {
      return await disk.promises.rename(from, to)
    } catch (error) {
      if (!isHeldByOthers(error)) throw error
    }
    await new Promise((resolve) => setTimeout(resolve, pause))
  }
  await disk.promises.rename(from, to)
}

/**
 * The same at once, for small files that are rarely written. With `keepPrevious` the text that is
 * replaced stays as "<name>.bak".
 */
export function writeStateFileSync(
  file: string,
  text: string,
  { keepPrevious = false, disk = fs as Disk } = {},
) {
  const written = `${file}.tmp`
  disk.mkdirSync(path.dirname(file), { recursive: true })
  try {
    disk.writeFileSync(written, text, { flush: true })
    if (keepPrevious && disk.existsSync(file)) disk.copyFileSync(file, `${file}.bak`)
    renameHeldFileSync(written, file, disk)
  } catch (error) {
    try {
      disk.rmSync(written, { force: true })
    } catch {
      // the first error says more
    }
    throw error
  }
}

function renameHeldFileSync(from: string, to: string, disk: Disk) {
  for (const pause of SHORT_PAUSES) {
    try {
      return disk.renameSync(from, to)
    } catch (error) {
      if (!isHeldByOthers(error)) throw error
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause)
  }
  disk.renameSync(from, to)
}

/** Windows refuses to replace a file while a virus scanner or another reader has it open. */
function isHeldByOthers(error: unknown) {
  return ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
}

export type SetAsideResult =
  /** `damage` is for the log: it never quotes the file, whose text can hold a secret. */
  { success: true; movedTo: string; damage: string } | { success: false; damage: string }

/** Moves a file that does not parse out of the way, so that the next write cannot destroy it. */
export function setAsideDamagedFile(file: string, disk: Disk = fs): SetAsideResult {
  const damage = describeDamage(file, disk)
  let stamp = Date.now()
  while (disk.existsSync(`${file}.corrupt-${stamp}`)) stamp++
  const movedTo = `${file}.corrupt-${stamp}`
  try {
    renameHeldFileSync(file, movedTo, disk)
    return { success: true, movedTo, damage }
  } catch (error) {
    return { success: false, damage: `${damage}; not set aside: ${(error as Error).message}` }
  }
}

function describeDamage(file: string, disk: Disk) {
  const name = path.basename(file)
  try {
    const bytes = disk.readFileSync(file)
    const zeros = bytes.reduce((count, byte) => count + (byte === 0 ? 1 : 0), 0)
    const text = bytes.toString()
    const at = findJsonFault(text)
    const place = at < text.length ? `no JSON from character ${at + 1} on` : 'it ends too early'
    return `${name} is damaged: ${bytes.length} bytes, ${zeros} of them zero; ${place}`
  } catch (error) {
    return `${name} cannot be read: ${(error as NodeJS.ErrnoException).code}`
  }
}
