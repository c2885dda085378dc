import fs from 'node:fs'
import path from 'node:path'
import * as electron from 'electron'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'

const file = path.join(electron.app.getPath('userData'), '.api_token')
const electronPath = require.resolve('electron')

/** Makes this process the desktop platform's main one, where a plain `require` finds the platform. */
beforeAll(async () => {
  await electron.app.whenReady()
  fs.mkdirSync(path.dirname(file), { recursive: true })
  Object.assign(process, { type: 'browser' })
  require.cache[electronPath] = { exports: electron } as NodeJS.Module
})
afterAll(() => {
  Object.assign(process, { type: undefined })
  delete require.cache[electronPath]
})
beforeEach(() => fs.rmSync(file, { force: true }))

/** A client as the first one of a new run. */
async function startAnew() {
  vi.resetModules()
  const { ApiClient } = await import('./api-client')
  return { client: new ApiClient(), other: new ApiClient() }
}

test('all clients share one token, which outlives the run in protected form', async () => {
  const { client, other } = await startAnew()
  client.setToken('secret-token')
  expect(other.getToken()).toBe('secret-token')
  expect(fs.readFileSync(file, 'utf8')).toMatch(/^\{"token":"dpapi:[\w+/=]+","savedAt":"[\d-]+T/)
  const later = await startAnew()
  expect(later.client.getToken()).toBe('secret-token')
  later.other.setToken()
  expect([later.client.getToken(), fs.existsSync(file)]).toEqual([undefined, false])
})

test.each(['"plain"', '{"token":"plain","savedAt":"2024"}'])(
  'the plain token of an earlier version is protected at once: %s',
  async (stored) => {
    const { client } = await startAnew()
    expect(client.getToken()).toBeUndefined()
    fs.writeFileSync(file, stored)
    expect(client.getToken()).toBe('plain')
    expect(fs.readFileSync(file, 'utf8')).not.toContain('plain')
    expect((await startAnew()).client.getToken()).toBe('plain')
  },
)

test.each(['', '{"token":"dpapi:AAAA"}', '{"token":5}', 'null', '[]'])(
  'a file of no use means no token: %j',
  async (stored) => {
    const complaints = vi.spyOn(console, 'warn').mockImplementation(() => {})
    fs.writeFileSync(file, stored)
    expect((await startAnew()).client.getToken()).toBeUndefined()
    complaints.mockRestore()
  },
)

test('without data protection the token stays in memory', async () => {
  const protection = vi.spyOn(electron.safeStorage, 'isEncryptionAvailable').mockReturnValue(false)
  const { client } = await startAnew()
  client.setToken('secret-token')
  expect([client.getToken(), fs.existsSync(file)]).toEqual(['secret-token', false])
  protection.mockRestore()
})
