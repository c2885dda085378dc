import fs from 'node:fs'
import path from 'node:path'

/** The disk is full, or something else is wrong with it; the customer's file is not. */
export class Unwritten extends Error {}

export async function writeResult(file: string, pdf: Uint8Array): Promise<void> {
  try {
    await fs.promises.mkdir(path.dirname(file), { recursive: true })
    await fs.promises.writeFile(file, pdf)
  } catch (error) {
    throw new Unwritten((error as Error).message)
  }
}
