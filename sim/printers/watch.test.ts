import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { afterEach, expect, test } from 'vitest'
import { thisPc } from '../pc'
import { changeWindowsState } from '../windows/state'
import { changePrinter } from '.'
import type { PrintingFaults } from './fresh'

const pc = thisPc()
const LASER = 'Front Desk Laser'
const COLOUR = '彩色激光 (二楼)'
const SHARED = '\\\\COUNTER-PC\\Front Desk Laser'
const setFaults = (watch: PrintingFaults['watch']) =>
  changeWindowsState(pc.windows, 'printing-faults', () => ({ watch }))

interface Event {
  type: string
  printer?: Record<string, unknown>
  printers?: Record<string, unknown>[]
}

/** The helper, and a way to wait for one of the events that it sends from now on. */
function startHelper() {
  const helper = spawn(path.join(pc.program, 'resources/printer-watch/printer-watch.exe'))
  const pieces: Buffer[] = []
  helper.stdout.on('data', (piece) => pieces.push(piece))
  const ended = once(helper, 'close')
  async function next(isMeant: (event: Event) => boolean) {
    while (true) {
      const lines = Buffer.concat(pieces).toString().split('\n').slice(0, -1)
      const found = lines.map((line) => JSON.parse(line) as Event).findLast(isMeant)
      if (found) return found
      const more = await Promise.race([once(helper.stdout, 'data'), ended])
      if (more.length === 2) throw new Error('the helper has ended')
    }
  }
  return {
    ended,
    pieces,
    send: (command: object) => helper.stdin.write(`${JSON.stringify(command)}\n`),
    kill: () => helper.kill('SIGKILL'),
    next,
    nextState: async (name: string, state: string) =>
      (await next(({ printer }) => printer?.name === name && printer.state === state)).printer,
  }
}

let helper: ReturnType<typeof startHelper>
afterEach(async () => {
  helper.kill()
  await helper.ended
  setFaults(undefined)
})

test('the helper reports each state of the printers that it watches', async () => {
  helper = startHelper()
  changePrinter(pc, LASER, { delays: { fault: 0, setting: 0 } })
  helper.send({ cmd: 'watch', printers: [LASER, SHARED, 'No Such Printer'] })
  expect(await helper.nextState(LASER, 'normal')).toEqual({
    ...{ name: LASER, state: 'normal', errorType: '', errorDetail: '', offlineKind: '' },
    ...{ statusBits: 0, attributes: 0x840, jobs: 0, portName: 'USB001', serverName: '' },
  })
  await helper.nextState('No Such Printer', 'unknown')

  changePrinter(pc, LASER, { state: 'jam' })
  const jammed = { errorType: 'hardware_error', errorDetail: 'paper_jam', statusBits: 8 }
  expect(await helper.nextState(LASER, 'error')).toMatchObject(jammed)
  changePrinter(pc, SHARED, { state: 'host away' })
  changePrinter(pc, LASER, { state: 'set offline' })
  const away = { errorType: 'host_unreachable', serverName: '\\\\COUNTER-PC' }
  expect(await helper.nextState(SHARED, 'offline')).toMatchObject(away)
  expect(await helper.nextState(LASER, 'offline')).toMatchObject({ offlineKind: 'work_offline' })
  const unreachable = { type: 'probe_result', host: 'COUNTER-PC', reachable: false, ports: [] }
  await helper.next((event) => isDeepStrictEqual(event, unreachable))
  helper.send({ cmd: 'snapshot' })
  expect((await helper.next(({ type }) => type === 'snapshot')).printers).toHaveLength(3)
  helper.send({ cmd: 'stop' })
  expect(await helper.ended).toEqual([0, null])
})

test('the helper can cut its lines inside a character, fall silent, go on, and end', async () => {
  setFaults({ cutsLines: true, survivesStop: true })
  helper = startHelper()
  // A busy reader gets both pieces in one.
  await expect
    .poll(() => {
      helper.send({ cmd: 'probe', printer: COLOUR })
      return helper.pieces.some((piece) => piece.toString().includes('\ufffd'))
    })
    .toBe(true)
  await helper.nextState(COLOUR, 'normal')

  helper.send({ cmd: 'stop' })
  helper.send({ cmd: 'probe', printer: 'after its end' })
  await helper.nextState('after its end', 'unknown')
  setFaults({ endsAfter: 0 })
  expect(await helper.ended).toEqual([3, null])
})
