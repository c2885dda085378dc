/*
 * Checks against the simulated PC that a helper program renamed away is reported by its full path,
 * both by the check and by the getter that hands out its last result.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { checkInstallFilesSync, getMissingInstallFiles } from './app-integrity'

// Hoisted so that the variable is set before the imports below are evaluated.
vi.hoisted(() => vi.stubEnv('SIM_PACKAGED', '1'))

const resourcesPath = path.join(thisPc().program, 'resources')
Object.assign(process, { resourcesPath })

test('names the helper programs that are gone', () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  expect(checkInstallFilesSync()).toEqual([])
  const helper = path.join(resourcesPath, 'printer-watch/printer-watch.exe')
  fs.renameSync(helper, `${helper}.quarantined`)
  expect(checkInstallFilesSync()).toEqual([helper])
  expect(getMissingInstallFiles()).toEqual([helper])
})
