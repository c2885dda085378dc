import { once } from 'node:events'
import http from 'node:http'
import net from 'node:net'
import { expect, test } from 'vitest'
import { thisPc } from '../pc'
import { changeWindowsState } from '../windows/state'
import { changePrinter, installPrinter } from '.'
import type { InstalledPrinter } from './fresh'
import { macAddressOf } from './windows-view.cjs'

const pc = thisPc()
const LASER = 'Laser 192.168.7.7'
const SHARED = '\\\\BACK-OFFICE\\Laser'
installPrinter(pc, { name: LASER, driver: 'Laser', port: 'IP_192.168.7.7' })
installPrinter(pc, { name: SHARED, driver: 'Laser', port: 'USB001' })

/** How a connection ends; "time-out" when it has not within the limit. */
async function connect(host: string, port: number, timeout?: number) {
  const socket = net.connect({ host, port, timeout })
  try {
    return await Promise.race([
      once(socket, 'connect').then(() => 'open'),
      once(socket, 'timeout').then(() => 'time-out'),
    ])
  } catch (error) {
    return (error as NodeJS.ErrnoException).code
  } finally {
    socket.destroy()
  }
}

test.each<
  [host: string, port: number, printer: string, Partial<InstalledPrinter>, outcome: string]
>([
  ['192.168.7.7', 9100, LASER, {}, 'open'],
  ['192.168.7.7', 445, LASER, {}, 'ECONNREFUSED'],
  ['192.168.7.7', 9100, LASER, { state: 'switched off' }, 'time-out'],
  ['192.168.7.7', 9100, LASER, { state: 'jam' }, 'open'],
  ['192.168.7.7', 9100, LASER, { state: 'ready', answers: 'refused' }, 'ECONNREFUSED'],
  ['192.168.7.7', 9100, LASER, { answers: 'no route' }, 'EHOSTUNREACH'],
  ['back-office', 445, SHARED, { state: 'switched off' }, 'open'],
  ['back-office', 445, SHARED, { state: 'host away' }, 'time-out'],
  ['back-office', 445, SHARED, { state: 'ready', answers: 'unknown name' }, 'ENOTFOUND'],
  ['192.168.7.8', 9100, LASER, {}, 'ECONNREFUSED'],
  ['Front_Desk', 445, LASER, {}, 'ENOTFOUND'],
])('%s:%i while %s is %j: %5$s', async (host, port, printer, change, outcome) => {
  changePrinter(pc, printer, change)
  expect(await connect(host, port, outcome === 'time-out' ? 100 : undefined)).toBe(outcome)
})

test('nothing leaves this machine, and what stays here is left alone', async () => {
  const server = http.createServer((_request, response) => response.end('here')).listen(0)
  const { port } = server.address() as net.AddressInfo
  expect(await (await fetch(`http://localhost:${port}`)).text()).toBe('here')
  await expect(fetch('https://example.com')).rejects.toThrow()
  changeWindowsState(pc.windows, 'printing-faults', () => ({ noNetwork: true }))
  expect(await connect('192.168.7.7', 9100)).toBe('ENETUNREACH')
  server.closeAllConnections()
  server.close()
})

test('a host tells its hardware address only while it answers', () => {
  changeWindowsState(pc.windows, 'printing-faults', () => ({}))
  changePrinter(pc, SHARED, { answers: undefined })
  expect(macAddressOf('Back-Office')).toMatch(/^([0-9A-F]{2}-){5}[0-9A-F]{2}$/)
  changePrinter(pc, SHARED, { state: 'host away' })
  expect([macAddressOf('Back-Office'), macAddressOf('nobody')]).toEqual([undefined, undefined])
})
