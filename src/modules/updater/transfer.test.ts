/*
 * Downloads installers from a simulated cloud and checks what reaches the disk, what the page is
 * told and how a checksum is judged. Before each test the cloud offers a 1.6.0 of known size and
 * hash, and an older file already lies at the target. That file shows how far a failed download
 * got: it survives when no content arrived, and is gone once writing had begun. Faults are set on
 * the cloud before the download starts.
 */
import fs from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Cloud, type Fault, startCloud } from '../../../sim/cloud'
import { silence } from '../test-tools/silence'
import { disk, newChecker } from './test-tools'

const SIZE = 1_000_000
let cloud: Cloud
let address: string
let hash: string
let target: string
beforeEach(async () => {
  silence()
  cloud = await startCloud()
  const cold = cloud.offerRelease({ version: '1.6.0', size: SIZE }).packages?.cold
  address = cold?.url ?? ''
  hash = cold?.hash ?? ''
  disk.clear()
  target = disk.putInstaller('setup.exe', 'an older one')
})
afterEach(async () => {
  vi.restoreAllMocks()
  vi.useRealTimers()
  await cloud.stop()
})

test('an installer arrives whole, and the page sees it coming at a steady pace', async () => {
  // Each look at the clock comes 200 ms after the one before.
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => (now += 200))
  const { checker, sent } = newChecker(cloud)
  await checker._download(address, target)
  expect(await checker._verify(target, hash)).toBe(true)

  // These two come from _download itself after the file is complete. Taking them off leaves the
  // reports made during the transfer for the loop below.
  expect(sent.splice(-2)).toEqual([
    ['update-download-progress', { percent: 100, transferred: SIZE, total: SIZE, speed: 0 }],
    ['update-download-complete', { size: SIZE }],
  ])
  expect(checker.getDownloadProgress()).toMatchObject({ percent: 100, total: SIZE })
  // Guards the loop, which would pass without checking anything if no report had been sent.
  expect(sent.length).toBeGreaterThan(2)
  let before = 0
  for (const [event, { percent, transferred, total, speed }] of sent) {
    expect([event, total]).toEqual(['update-download-progress', SIZE])
    expect(percent).toBe(Math.floor(Number(transferred) / (SIZE / 100)))
    // Reports lie three looks at the clock apart, which is 0.6 seconds here. A step of 300,000
    // bytes would thus show as 500,000 bytes per second.
    expect(speed).toBe(Math.round((Number(transferred) - before) / 0.6))
    before = Number(transferred)
  }
})

test.each<[string, Record<string, Fault>, number]>([
  ['after two redirects', { '/a': { redirect: '/b' }, '/b': { redirect: '' } }, SIZE],
  ['without an announced length', { '/uploads/*': { transfer: 'no-length' } }, SIZE],
  // The checksum judges it.
  ['in spite of bytes after its end', { '/uploads/*': { transfer: 'too-long' } }, SIZE - 1],
  ['as a part that is the whole', { '/uploads/*': { status: 206, body: 'x' } }, 1],
])('an installer arrives %s', async (_, faults, size) => {
  // Rows are built before the cloud has an address, so a redirect names only a path and is
  // completed here. A row without a redirect passes its fault on as it is.
  for (const [path, { redirect, ...fault }] of Object.entries(faults)) {
    const elsewhere = redirect && `${cloud.url}${redirect}`
    cloud.answer(path, redirect === undefined ? fault : { redirect: elsewhere || address })
  }
  const { checker, sent } = newChecker(cloud)
  await checker._download(faults['/a'] ? `${cloud.url}/a` : address, target)
  expect(fs.statSync(target).size).toBe(size)
  expect(sent.at(-1)).toEqual(['update-download-complete', { size }])
})

test.each<[string, Fault, string | RegExp]>([
  ['an error', { status: 500 }, '下载失败，状态码: 500'],
  ['a redirect to nowhere', { status: 304, body: '' }, '下载失败，状态码: 304'],
  ['a redirect to itself', { redirect: 'itself' }, '下载失败，状态码: 302'],
  ['a redirect to a file', { redirect: 'file:///etc/passwd' }, 'Protocol "file:" not supported'],
])('%s is no installer, and costs none', async (_, fault, text) => {
  // The row can only say 'itself', because the address is not known until beforeEach has run.
  const redirect = fault.redirect === 'itself' ? address : fault.redirect
  cloud.answer('/uploads/*', { ...fault, redirect })
  await expect(newChecker(cloud).checker._download(address, target)).rejects.toThrow(text)
  // The target may not be opened before the answer has proved to be a download; otherwise a
  // refusal would cost the installer already there.
  expect(fs.readFileSync(target, 'utf8')).toBe('an older one')
})

test.each(['', 'setup.exe', 'http://127.0.0.1:1/setup.exe'])('%j leads nowhere', async (url) => {
  const download = newChecker(cloud).checker._download(url, target)
  await expect(download).rejects.toThrow(/^(下载地址不能为空|Invalid URL|connect ECONNREFUSED .+)$/)
})

test('of a transfer that breaks off nothing stays', async () => {
  cloud.answer('/uploads/*', { transfer: 'cut' })
  await expect(newChecker(cloud).checker._download(address, target)).rejects.toThrow('aborted')
  // Here content had begun to arrive, so the older file was already overwritten, and the
  // incomplete one is deleted.
  expect(disk.installers()).toEqual([])
})

test.each<[string, Fault, number]>([
  ['that never begins', { hang: true }, 0],
  ['that stops in the middle', { transfer: 'stalled' }, SIZE / 2],
])('a transfer %s is given up after two silent minutes', async (_, fault, begun) => {
  // setImmediate stays real, as nextTurn needs it to let the transfer proceed.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  cloud.answer('/uploads/*', fault)
  const { checker } = newChecker(cloud)
  let isOver = false
  const download = checker._download(address, target).finally(() => {
    isOver = true
  })
  // The expectation is attached before the clock moves, so that the rejection finds a handler when
  // it comes.
  const outcome = expect(download).rejects.toThrow('下载超时')
  await cloud.awaitRequest(new URL(address).pathname)
  // The silence counts from the last bytes received, so the clock may move only when all 500,000
  // of them are on disk. The transfer that never begins has nothing to wait for.
  while (begun && fs.statSync(target).size !== begun) await nextTurn()
  // One millisecond short of 120,000, to show that the limit is neither shorter nor longer.
  await vi.advanceTimersByTimeAsync(119_999)
  expect(isOver).toBe(false)
  await vi.advanceTimersByTimeAsync(1)
  await outcome
  expect(disk.installers()).toEqual(begun ? [] : ['setup.exe'])
})

test("a rebuilt window's checker joins the transfer that is under way", async () => {
  cloud.answer('/uploads/*', { transfer: 'slow', pace: 1 })
  const { checker, sent } = newChecker(cloud)
  // The first call enters its transfer under the target before it waits, and the second finds it
  // there. Hence one request serves both, and the joining checker, whose events are compared,
  // still reports completion to its own page.
  await Promise.all([
    newChecker(cloud).checker._download(address, target),
    checker._download(address, target),
  ])
  expect(cloud.requests.length).toBe(1)
  expect(sent.at(-1)).toEqual(['update-download-complete', { size: SIZE }])
  expect(await checker._verify(target, hash)).toBe(true)
})

test('a checksum matches in any spelling, and a missing one never', async () => {
  const { checker } = newChecker(cloud)
  const digest = 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad'
  fs.writeFileSync(target, 'abc')
  // The file's digest matches with or without the prefix and in either case. One character less
  // does not match, and a prefix alone counts as no checksum.
  const spellings = [
    digest,
    `SHA256:${digest.toUpperCase()}`,
    digest.slice(1),
    'sha256:',
    undefined,
  ]
  const verdicts = await Promise.all(spellings.map((checksum) => checker._verify(target, checksum)))
  expect(verdicts).toEqual([true, true, false, false, false])

  // Either place may hold the right checksum: a wrong hash in the package does not outweigh a
  // matching one beside it. With neither given, the file is not even read.
  const release = (hash?: string, checksum?: string) =>
    checker._isInstallerOf({ version: '1.6.0', packages: { cold: { hash } }, checksum }, target)
  expect(await Promise.all([release(digest), release('other', digest)])).toEqual([true, true])
  expect(await Promise.all([release('other', 'another'), release()])).toEqual([false, false])
  // A missing file rejects instead of giving false, because its size is read outside the catch
  // that covers the hashing.
  await expect(checker._verify(`${target}.gone`, digest)).rejects.toThrow('ENOENT')
})
