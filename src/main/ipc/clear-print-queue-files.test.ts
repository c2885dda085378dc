import fs from 'node:fs'
import { expect, test, vi } from 'vitest'
import { findQueueFile } from '../queue-files'
import { clearPrintQueueFiles } from './clear-print-queue-files'

vi.mock('../../business-modules', () => ({ getUnifiedQueueManager: null }))

test('without a task store the files that exist are emptied', async () => {
  fs.mkdirSync(findQueueFile('.'), { recursive: true })
  fs.writeFileSync(findQueueFile('print-records.json'), '{"success":[{"id":"old"}]}')
  fs.writeFileSync(findQueueFile('offline-messages.json'), '{"messages":[{"id":"missed"}]}')
  expect(await clearPrintQueueFiles()).toEqual(['print-records.json cleared'])
  const records = JSON.parse(fs.readFileSync(findQueueFile('print-records.json'), 'utf8'))
  expect(records).toMatchObject({ success: [], partial: [], failed: [] })
  const missed = JSON.parse(fs.readFileSync(findQueueFile('offline-messages.json'), 'utf8'))
  expect(missed.messages).toEqual([])
  expect(fs.existsSync(findQueueFile('print-queue.json'))).toBe(false)
})
