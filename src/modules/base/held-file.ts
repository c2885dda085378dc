import fs from 'node:fs'
import { whileHeld } from '../../shared/state-file'

/** Pauses in milliseconds between the tries: 5 s in all. */
const PAUSES = [10, 20, 40, 80, 150, 200, ...Array<number>(15).fill(300)]

/**
 * A step on a file that has just come. Windows' own virus scanner looks at every new one, and keeps others
 * out meanwhile.
 */
export const onceReadable = <Result>(step: () => Promise<Result>): Promise<Result> =>
  whileHeld(step, PAUSES)

export const readNewFile = (file: string): Promise<Buffer> =>
  onceReadable(() => fs.promises.readFile(file))

/** For a program that gives up at once. Who goes on without waiting any longer meets the real error. */
export async function waitUntilReadable(file: string): Promise<void> {
  const look = async () => (await fs.promises.open(file)).close()
  await onceReadable(look).catch(() => {})
}
