import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { setAsideDamagedFile, writeStateFile, writeStateFileSync } from './state-file'

let folder: string
let file: string
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(process.env.TEMP ?? '', 'state-'))
  file = path.join(folder, 'queue.json')
  fs.writeFileSync(file, 'old')
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  fs.rmSync(folder, { recursive: true })
})

const contents = () =>
  Object.fromEntries(
    fs.readdirSync(folder).map((name) => [name, fs.readFileSync(path.join(folder, name), 'utf8')]),
  )
const refusal = (code: string) => Object.assign(new Error(`${code}: refused`), { code })

describe('asynchronous write', () => {
  test('flushes the new text before it takes the place of the old', async () => {
    const steps: unknown[] = []
    const disk = {
      ...fs,
      promises: {
        ...fs.promises,
        writeFile: async (to: unknown, _text: unknown, options: unknown) =>
          void steps.push([to, options]),
        rename: async (...names: unknown[]) => void steps.push(names),
      },
    }
    await writeStateFile(file, 'new', disk)
    expect(steps).toEqual([
      [`${file}.tmp`, { flush: true }],
      [`${file}.tmp`, file],
    ])
  })

  test.each([
    { code: 'EPERM', heldFor: 1900, outcome: 'written' },
    { code: 'EACCES', heldFor: 500, outcome: 'written' },
    { code: 'EBUSY', heldFor: 2100, outcome: 'EBUSY' },
  ])('a file that another program holds for $heldFor ms: $outcome', async (held) => {
    vi.useFakeTimers()
    const freeAt = Date.now() + held.heldFor
    const rename = vi.fn(async () => {
      if (Date.now() < freeAt) throw refusal(held.code)
    })
    const rm = vi.fn(async () => {})
    const disk = { ...fs, promises: { writeFile: async () => {}, rename, rm } }
    const outcome = writeStateFile(file, 'new', disk).then(
      () => 'written',
      (error) => error.code,
    )
    await vi.advanceTimersByTimeAsync(2500)
    expect(await outcome).toBe(held.outcome)
    expect(rm).toHaveBeenCalledTimes(held.outcome === 'written' ? 0 : 1)
  })

  test('a full disk fails at once and leaves the old text alone', async () => {
    const disk = {
      ...fs,
      promises: { ...fs.promises, rename: () => Promise.reject(refusal('ENOSPC')) },
    }
    await expect(writeStateFile(file, 'new', disk)).rejects.toThrow('ENOSPC')
    expect(contents()).toEqual({ 'queue.json': 'old' })
  })
})

describe('synchronous write', () => {
  test('creates the folder and keeps the previous text on request', () => {
    writeStateFileSync(file, 'second')
    writeStateFileSync(file, 'third', { keepPrevious: true })
    expect(contents()).toEqual({ 'queue.json': 'third', 'queue.json.bak': 'second' })
    writeStateFileSync(path.join(folder, 'new', 'a.json'), 'first', { keepPrevious: true })
    expect(fs.readdirSync(path.join(folder, 'new'))).toEqual(['a.json'])
    fs.rmSync(path.join(folder, 'new'), { recursive: true })
  })

  test('a refused rename leaves the old text and no temporary file', () => {
    vi.spyOn(fs, 'renameSync').mockImplementation(() => {
      throw refusal('EACCES')
    })
    expect(() => writeStateFileSync(file, 'new')).toThrow('EACCES')
    expect(contents()).toEqual({ 'queue.json': 'old' })
  })
})

describe('damaged file', () => {
  test.each([
    ['', '0 bytes, 0 of them zero; it ends too early'],
    ['{"secret":"1234', '15 bytes, 0 of them zero; it ends too early'],
    ['\0\0\0', '3 bytes, 3 of them zero; no JSON from character 1 on'],
    ['{"a":[1,{}],"secret":]}', '23 bytes, 0 of them zero; no JSON from character 22 on'],
    ['{"a":"\\"}"}{', '12 bytes, 0 of them zero; no JSON from character 12 on'],
    ['[1,]', '4 bytes, 0 of them zero; no JSON from character 4 on'],
    ['{"a":1,}', '8 bytes, 0 of them zero; no JSON from character 8 on'],
  ])('%j is moved aside and described', (text, damage) => {
    vi.useFakeTimers({ now: 1700000000000 })
    fs.writeFileSync(`${file}.corrupt-1700000000000`, 'earlier')
    fs.writeFileSync(file, text)
    const movedTo = `${file}.corrupt-1700000000001`
    expect(setAsideDamagedFile(file)).toEqual({
      success: true,
      movedTo,
      damage: `queue.json is damaged: ${damage}`,
    })
    expect(contents()).toEqual({
      'queue.json.corrupt-1700000000000': 'earlier',
      'queue.json.corrupt-1700000000001': text,
    })
  })

  test('a file that cannot be moved stays', () => {
    vi.spyOn(fs, 'renameSync').mockImplementation(() => {
      throw refusal('EBUSY')
    })
    expect(setAsideDamagedFile(file)).toMatchObject({ success: false })
    expect(contents()).toEqual({ 'queue.json': 'old' })
  })
})
