/*
 * Downloads from a small server on this computer into the Downloads folder, and checks the answer,
 * the file written and whether it was opened. Two tests replace downloadURL to get an address or a
 * silence that the server doesn't give; they restore it, since other tests need real downloads.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { app, session, shell } from 'electron'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { downloadExternalFile } from './web-download'

/** Answers with the path that was asked for; "/broken" ends in the middle. */
const server = http.createServer((request, response) => {
  if (request.url !== '/broken') return response.end(request.url)
  // Promises 100 bytes, sends 4 and hangs up, which the download reports as interrupted.
  response.writeHead(200, { 'content-length': 100 }).write('half')
  response.socket?.end()
})
let site: string
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => server.close())

const opened = vi.spyOn(shell, 'openPath')
beforeEach(() => {
  opened.mockClear()
  vi.spyOn(console, 'error').mockReturnValue()
})
const saved = (name: string) => path.join(app.getPath('downloads'), name)

// What is opened depends on the name as saved: setup.exe:a.pdf ends up as a PDF and is opened,
// while run.bat with blanks and a dot after it is still a bat and isn't.
test.each([
  ['price.PDF', 'price.PDF', true],
  ['../price.pdf. ', 'price.pdf', true],
  ['setup.exe', 'setup.exe', false],
  ['setup.exe:a.pdf', 'setup.exe_a.pdf', true],
  ['run.bat . ', 'run.bat', false],
])('%j is saved as %j in Downloads; opened: %s', async (filename, name, isOpened) => {
  // Longer than the answer, so anything left of the old file would show.
  fs.writeFileSync(saved(name), 'an older and longer file')
  const filePath = saved(name)
  const request = { url: `${site}/file`, filename, openAfterDone: true }
  expect(await downloadExternalFile(request)).toEqual({ success: true, filePath })
  expect(fs.readFileSync(filePath, 'utf8')).toBe('/file')
  expect(opened.mock.calls).toEqual(isOpened ? [[filePath]] : [])
})

test('two downloads of one address at a time go into two files', async () => {
  const names = ['a.txt', 'b.txt']
  // Both ask for the same address at once, so the address alone can't tell whose download has
  // begun.
  const answers = await Promise.all(
    names.map((filename) => downloadExternalFile({ url: `${site}/same`, filename })),
  )
  expect(answers).toEqual(names.map((name) => ({ success: true, filePath: saved(name) })))
  expect(names.map((name) => fs.readFileSync(saved(name), 'utf8'))).toEqual(['/same', '/same'])
  expect(opened).not.toHaveBeenCalled()
})

test('a download is known by its address, however the platform spells it', async () => {
  const item = {
    getURLChain: () => ['http://shop.example/%E4%BB%B7%20A.pdf?q=%C3%BC'],
    setSavePath: vi.fn(),
    // Reports completion as soon as it is listened to. Nothing is written, so only the chosen path
    // can be checked.
    once: (_event: string, done: (event: object, state: string) => void) => done({}, 'completed'),
  }
  const { defaultSession } = session
  const start = vi
    .spyOn(defaultSession, 'downloadURL')
    .mockImplementation(() => void defaultSession.emit('will-download', {}, item))
  // Capitals in scheme and host, the default port, unescaped characters and the part after # must
  // all make no difference.
  const request = { url: 'HTTP://Shop.Example:80/价 A.pdf?q=ü#page=2', filename: 'x.pdf' }
  expect(await downloadExternalFile(request)).toEqual({ success: true, filePath: saved('x.pdf') })
  expect(item.setSavePath).toHaveBeenCalledWith(saved('x.pdf'))
  start.mockRestore()
})

test('what cannot be downloaded is refused with its reason', async () => {
  const get = (url: string, filename = 'x.txt') => downloadExternalFile({ url, filename })
  const refused = (state: string) => ({ success: false, error: `下载未完成，状态: ${state}` })
  expect(await get(`${site}/broken`)).toEqual(refused('interrupted'))
  for (const url of ['file:///C:/a.txt', 'data:text/plain,x', 'no address']) {
    expect(await get(url)).toEqual(refused('cancelled'))
  }
  // The name .. leaves nothing to save under; this rejects instead of answering with a state.
  await expect(get(`${site}/file`, '..')).rejects.toThrow()
})

test('after a minute the page is no longer kept waiting', async () => {
  // Has to come before the call, so that its time limit runs on the fake clock.
  vi.useFakeTimers()
  const downloadURL = vi.spyOn(session.defaultSession, 'downloadURL').mockReturnValue()
  const answer = downloadExternalFile({ url: `${site}/file`, filename: 'x.txt' })
  vi.advanceTimersByTime(60_000)
  expect(await answer).toEqual({ success: false, error: '下载超时' })
  // A listener left behind could take a later download for its own.
  expect(session.defaultSession.listenerCount('will-download')).toBe(0)
  vi.useRealTimers()
  downloadURL.mockRestore()
})
