/*
 * Fetches the same file under each kind of faulty transfer and compares the announced length, the
 * bytes received and whether the answer was complete. The true size is measured before the fault
 * is set, and the expected numbers are worked out from it.
 */
import http from 'node:http'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Cloud, startCloud } from '.'
import type { Transfer } from './deliver'

let cloud: Cloud
beforeEach(async () => {
  cloud = await startCloud()
})
afterEach(() => cloud.stop())

const address = '/files/50001/1/document.pdf'

/** What a client without any leniency sees of an answer's body. */
const fetchFile = () =>
  new Promise<{ announced: number | undefined; received: number; isWhole: boolean }>((resolve) => {
    // `agent: false` gives each fetch a connection of its own, so a broken one cannot affect the
    // next.
    const request = http.get(cloud.url + address, { agent: false }, (response) => {
      const length = response.headers['content-length']
      let received = 0
      response.on('data', (piece: Buffer) => {
        received += piece.length
        // Heals the address while no more than half has come, as a stalled body waits for just
        // that. Of 101 bytes the first half is 50, and 100 is less than 103.
        if (cloud.faults.has(address) && received * 2 < Number(length) + 2) cloud.answer(address)
      })
      // A body that breaks off raises an error, which would be thrown without a listener; 'close'
      // still follows and resolves.
      response.on('error', () => {})
      response.on('close', () =>
        resolve({
          announced: length === undefined ? undefined : Number(length),
          received,
          isWhole: response.complete,
        }),
      )
    })
    // What comes after the announced length is told when the answer is long complete.
    request.on('error', () => {})
  })

const size = async () => (await fetchFile()).received

/**
 * With 100 bytes, 'too-short' announces 101 and the client misses one, while 'too-long' announces
 * 99 and the client takes the answer for complete there.
 */
const cases: [Transfer, (size: number) => Awaited<ReturnType<typeof fetchFile>>][] = [
  ['slow', (size) => ({ announced: size, received: size, isWhole: true })],
  ['cut', (size) => ({ announced: size, received: Math.floor(size / 2), isWhole: false })],
  ['stalled', (size) => ({ announced: size, received: size, isWhole: true })],
  ['too-short', (size) => ({ announced: size + 1, received: size, isWhole: false })],
  ['too-long', (size) => ({ announced: size - 1, received: size - 1, isWhole: true })],
  ['no-length', (size) => ({ announced: undefined, received: size, isWhole: true })],
]
test.each(cases)('a file comes %s', async (transfer, expected) => {
  const whole = await size()
  // A pace of 1 ms keeps the slow case short; at the default of 250 ms its twenty or so pieces
  // would take about five seconds.
  cloud.answer(address, { transfer, pace: 1 })
  expect(await fetchFile()).toEqual(expected(whole))
})
