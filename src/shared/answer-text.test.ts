/*
 * Stands up short-lived HTTP servers on the loopback address and reads their answers through two
 * clients, the business API's exchange and the release platform's. Both must give up on an answer
 * once it passes `LONGEST_ANSWER`, and must take one of exactly that size. The limit counts
 * unpacked bytes.
 */
import { once } from 'node:events'
import http, { type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gzipSync } from 'node:zlib'
import { afterEach, expect, test } from 'vitest'
import { askPlatform } from '../modules/updater/platform-client'
import { LONGEST_ANSWER } from './answer-text'
import { exchange } from './api-exchange'

const servers: http.Server[] = []
afterEach(() => {
  // `splice(0)` empties the list while handing it over, so no server is closed twice; closing the
  // connections as well ends those still open after a test.
  for (const server of servers.splice(0)) server.close().closeAllConnections()
})

async function cloudThat(answers: (response: ServerResponse) => void) {
  const server = http.createServer((_request, response) => answers(response))
  servers.push(server)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

const callApi = async (address: string) => {
  // `exchange` gives failures as values; throwing them lets both clients be tested through
  // `rejects`.
  const sent = await exchange(address, { timeout: 30_000 })
  if (!sent.success) throw new Error(sent.error)
  return sent.reply.text
}
const askReleases = async (address: string) => (await askPlatform(address)).text

const MEGABYTE = Buffer.alloc(1024 ** 2, ' ')
const clients = [
  ['the business API', callApi],
  ['the release platform', askReleases],
] as const

test.each(clients)('an answer of %s without end is broken off', async (_name, ask) => {
  let sent = 0
  let broken: Promise<unknown> | undefined
  const address = await cloudThat((response) => {
    broken = once(response, 'close')
    const goOn = () => {
      while (!response.destroyed && response.write(MEGABYTE)) sent++
      // The write that returned false was still taken into the buffer, so it counts too.
      sent++
    }
    response.on('drain', goOn)
    goOn()
  })
  await expect(ask(address)).rejects.toThrow(`more than ${LONGEST_ANSWER} bytes`)
  // Until the server has seen the close, `sent` could still grow.
  await broken
  // The rest lies in the buffers between the two.
  expect(sent).toBeLessThan(30)
})

test.each(clients)('the longest answer of %s that counts arrives whole', async (_name, ask) => {
  // The first character takes three bytes in UTF-8, so the text is exactly 2097152 bytes long, and
  // only more than that is refused.
  const text = `印${'x'.repeat(LONGEST_ANSWER - 3)}`
  expect(await ask(await cloudThat((response) => response.end(text)))).toBe(text)
})

test('a packed answer is as long as what it unpacks to', async () => {
  const packed = gzipSync(Buffer.alloc(10 * LONGEST_ANSWER))
  const address = await cloudThat((response) =>
    response.writeHead(200, { 'Content-Encoding': 'gzip' }).end(packed),
  )
  await expect(callApi(address)).rejects.toThrow(`more than ${LONGEST_ANSWER} bytes`)
})
