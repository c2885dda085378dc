// The builder leaves out what it does not find, and its installer looks whole all the same.
import fs from 'node:fs'
import path from 'node:path'
import { build, NATIVE_LIBRARY, root } from '../scripts/build.mjs'

/** What the build makes; the rest comes from elsewhere. */
const BUILT = ['main', 'native', 'archive-restore', 'preload', 'ui']

/** Runs before anything is packed: refuses when a part is missing, and builds the program anew. */
export async function prepareParts({ extraResources }) {
  const sources = extraResources.map(({ from }) => from).filter((from) => !from.startsWith('out/'))
  const missing = [...sources, NATIVE_LIBRARY].filter(
    (part) => !fs.existsSync(path.join(root, part)),
  )
  if (missing.length) throw new Error(`Nothing is packed, parts are missing: ${missing.join(', ')}`)
  // Whatever was built last, perhaps for a development run alone.
  await build(BUILT, { force: true })
}
