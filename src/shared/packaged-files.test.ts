import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MemoryDisk } from '../modules/test-tools/memory-disk'
import { windPauses } from '../modules/test-tools/wind-pauses'
import { APPLICATION_ROOT, readPackagedJson } from './packaged-files'

const shipped = JSON.parse(fs.readFileSync(path.join(APPLICATION_ROOT, 'deployment.json'), 'utf8'))
const beside = app.getPath('temp')
const file = path.join(beside, 'deployment.json')
const { resourcesPath } = process

beforeEach(() => Object.assign(process, { resourcesPath: beside }))
afterEach(() => {
  Object.assign(process, { resourcesPath })
  vi.useRealTimers()
  vi.restoreAllMocks()
  fs.rmSync(file, { force: true })
})

const read = () => readPackagedJson('deployment.json', { mustBeSound: true })

test('a copy beside the installation changes single addresses, whichever editor has saved it', () => {
  const changes = { environments: { test: { api: 'http://pc:1' }, prod: 'x' }, serviceDomains: [] }
  const { environments } = shipped
  const merged = {
    ...shipped,
    serviceDomains: [],
    environments: { ...environments, test: { ...environments.test, api: 'http://pc:1' } },
  }
  for (const encoding of ['utf8', 'utf16le'] as const) {
    fs.writeFileSync(file, `\uFEFF${JSON.stringify(changes)}`, encoding)
    expect(read()).toEqual(merged)
  }
})

test('a copy is never passed over because another program holds it', () => {
  windPauses()
  const disk = new MemoryDisk(beside)
  disk.write(file, '{"releasePlatform":"http://pc:1"}')
  disk.holdUntil(Date.now() + 20_000)
  expect(read()).toEqual({ ...shipped, releasePlatform: 'http://pc:1' })
  disk.holdUntil(Infinity)
  expect(read).toThrow(`${file} is held`)
})

test('a damaged copy is told of, and fails where nobody may guess', () => {
  fs.writeFileSync(file, '{"releasePlatform":')
  expect(read).toThrow('deployment.json is damaged')
  const complaints = vi.spyOn(console, 'error').mockReturnValue()
  expect(readPackagedJson('deployment.json')).toEqual(shipped)
  expect(complaints).toHaveBeenCalledOnce()
})
