import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { thisPc } from '../../../sim/pc'
import { runCommand } from '../../modules/base/windows-command'
import { findWindowsCommands } from './system-path'

test('Windows answers on a PC whose PATH has lost its folders, and the PATH grows only once', async () => {
  const system32 = path.join(thisPc().windows, 'System32')
  vi.stubEnv('SystemRoot', thisPc().windows)
  const others = [path.dirname(process.execPath), '/usr/bin', '/bin']
  vi.stubEnv('PATH', ['%SystemRoot%\\system32', ...others].join(path.delimiter))
  const ask = () => runCommand('sc', ['query', 'spooler'])
  expect(await ask()).toMatchObject({ success: false, errorCode: 'ENOENT' })
  findWindowsCommands()
  expect(await ask()).toMatchObject({ success: true })

  const complete = process.env.PATH
  findWindowsCommands()
  expect(process.env.PATH).toBe(complete)
  expect(complete?.split(path.delimiter).at(-2)).toBe(system32)
})
