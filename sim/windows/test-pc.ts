/*
 * Prepares a Windows PC for the tests: environment, platform and system data come first, then the
 * printers and commands are attached.
 */
import { syncBuiltinESMExports } from 'node:module'
import os from 'node:os'
import { afterAll } from 'vitest'
import { createPc, pcEnvironment, removePc } from '../pc'
import { attachPrinters } from '../printers/print-system.cjs'
import { attachCommands } from './child-processes.cjs'
import { readWindowsState } from './state'

// Every test file runs on a Windows PC of its own.
const pc = createPc()
Object.assign(process.env, pcEnvironment(pc))
Object.defineProperty(process, 'platform', { value: 'win32', enumerable: true, configurable: true })

const system = readWindowsState(pc.windows, 'system')
os.release = () => system.release
os.hostname = () => system.hostname
attachPrinters()
attachCommands()
// Without this, named ES imports of built-in modules would keep the functions from before the
// replacement.
syncBuiltinESMExports()

afterAll(() => removePc(pc))
