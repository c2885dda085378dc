/*
 * Runs the shortcut check on the simulated PC with real files in the data folder and on both
 * desktops. The state file and the reinstall marker decide whether a start looks at all, so most
 * tests call the check twice and compare the answers.
 */
import fs from 'node:fs'
import path from 'node:path'
import { app, shell } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { ensureDesktopShortcutSync } from './desktop-shortcut'

vi.hoisted(() => vi.stubEnv('SIM_PACKAGED', '1'))

const pc = thisPc()
const program = app.getPath('exe')
const dataFolder = app.getPath('userData')
const stateFile = path.join(dataFolder, '.shortcut_selfcheck.json')
const desktop = path.join(pc.profile, 'Desktop')
const publicDesktop = path.join(pc.public, 'Desktop')
const shortcut = path.join(desktop, '澜舟印坊.lnk')

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  fs.mkdirSync(dataFolder, { recursive: true })
})
afterEach(() => {
  vi.restoreAllMocks()
  // Both the state file and the marker must go, since either would change what the next test's
  // first check does.
  for (const folder of [dataFolder, desktop, publicDesktop]) {
    for (const name of fs.readdirSync(folder)) fs.rmSync(path.join(folder, name))
  }
})

test('a missing shortcut is created once a version, while the installation is new at each start', () => {
  // An older version makes the check due; `more` shows that foreign fields survive the rewriting.
  fs.writeFileSync(stateFile, '{"shortcutCheckedVersion":"1.0.0","more":1}')
  shell.writeShortcutLink(path.join(desktop, 'other.lnk'), 'create', {
    target: '/other/program.exe',
  })
  // Reading this one fails, which must not end the search through the folder.
  fs.writeFileSync(path.join(desktop, 'broken.lnk'), 'no shortcut')
  expect(ensureDesktopShortcutSync()).toEqual({ created: true, error: null })
  expect(shell.readShortcutLink(shortcut)).toMatchObject({
    target: program,
    cwd: path.dirname(program),
    description: '澜舟印坊 - 自助打印系统',
    icon: program,
    iconIndex: 0,
    appUserModelId: 'com.quellbay.selfservice',
  })
  const state = { shortcutCheckedVersion: app.getVersion(), more: 1 }
  expect(JSON.parse(fs.readFileSync(stateFile, 'utf8'))).toEqual(state)

  // The version is recorded by now, so even a missing shortcut is left alone until the marker
  // appears.
  fs.rmSync(shortcut)
  expect(ensureDesktopShortcutSync()).toEqual({ skipped: true })
  fs.writeFileSync(path.join(dataFolder, '.reinstall_marker'), '')
  expect(ensureDesktopShortcutSync()).toEqual({ created: true, error: null })
  // The marker is still there, so the check runs again instead of being skipped, and finds the
  // shortcut just made.
  expect(ensureDesktopShortcutSync()).toEqual({ existing: shortcut })
})

test.each([desktop, publicDesktop])('a renamed shortcut in %s is enough', (folder) => {
  const renamed = path.join(folder, 'Printing.LNK')
  // Neither the case of the extension nor that of the target may matter.
  shell.writeShortcutLink(renamed, 'create', { target: program.toUpperCase() })
  expect(ensureDesktopShortcutSync()).toEqual({ existing: renamed })
  expect(ensureDesktopShortcutSync()).toEqual({ skipped: true })
})

test('a shortcut that cannot be made is tried once a version', () => {
  vi.spyOn(shell, 'writeShortcutLink').mockImplementation(() => {
    throw new Error('refused')
  })
  expect(ensureDesktopShortcutSync()).toEqual({ created: false, error: 'refused' })
  // The failed attempt was recorded as well, so the same version does not try again.
  expect(ensureDesktopShortcutSync()).toEqual({ skipped: true })
})

test('without a desktop folder the next start tries again', () => {
  const getPath = app.getPath
  vi.spyOn(app, 'getPath').mockImplementation((name) => {
    if (name === 'desktop') throw new Error("Failed to get 'desktop' path")
    return getPath(name)
  })
  expect(ensureDesktopShortcutSync()).toEqual({ skipped: true })
  // With nothing recorded, the check stays due.
  expect(fs.existsSync(stateFile)).toBe(false)
})
