/*
 * Gives the tests a log they can wait on and a client without a helper process. `followScenes`
 * turns console warnings into scenes, and `watchByHand` replaces the start of the helper, so that
 * a test speaks in its place through `_takeLine`, the client's own entry for lines.
 */
import { type Mock, vi } from 'vitest'
import { Happenings } from '../../../sim/cloud/happenings'
import { silence } from '../../modules/test-tools/silence'
import { PrinterWatch } from '.'
import type { HelperProcess } from './helper-process'
import type { HelperCommand, HelperPrinterStatus } from './types'

interface Scene {
  action: string
  scene?: string
  [field: string]: unknown
}

/** What the client writes into the operation log, and a way to wait for it. The console stays quiet. */
export function followScenes() {
  const scenes = new Happenings<Scene>()
  const warn = silence().warn as Mock<(action: string, details?: Record<string, unknown>) => void>
  warn.mockImplementation((action, details) => scenes.add({ action, ...details }))
  return {
    next: (name: string) => scenes.next(name, ({ scene }) => scene === name),
    /** all since the last call */
    take: () => scenes.all.splice(0).map(({ action: _, ...fields }) => fields),
  }
}

/** A client whose helper is the test itself. */
export function watchByHand() {
  const watch = new PrinterWatch()
  const sent: HelperCommand[] = []
  // `push` returns the new length, so `send` reports success. `end` is merely recorded and no exit
  // follows it.
  const helper = {
    pid: 7,
    send: vi.fn((command: HelperCommand) => Boolean(sent.push(command))),
    end: vi.fn(),
  }
  vi.spyOn(watch, '_startHelper').mockImplementation(() => {
    watch.proc = helper as unknown as HelperProcess
  })
  // Holds even after a switch to legacy, so tests have to read the setting itself to see the
  // change.
  vi.spyOn(watch, 'isWatchSourceEnabled').mockReturnValue(true)
  // The client has its helper before `start` is called.
  watch._startHelper()
  return {
    watch,
    sent,
    helper,
    say: (event: object) => watch._takeLine(JSON.stringify(event)),
    report: (name: string, status: Partial<HelperPrinterStatus> = {}) => {
      const printer = { name, state: 'normal', ...status }
      watch._takeLine(JSON.stringify({ type: 'printer_status', printer }))
    },
  }
}
