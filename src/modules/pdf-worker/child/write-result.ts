import fs from 'node:fs'
import path from 'node:path'

export async function writeResult(file: string, pdf: Uint8Array): Promise<void> {
  await fs.promises.mkdir(path.dirname(file), { recursive: true })
  await fs.promises.writeFile(file, pdf)
}
