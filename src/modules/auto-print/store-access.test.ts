/*
 * Checks the way through the files that `removeTasks` and `removeRecords` take when no task store
 * can be had, from absent files through good ones to a damaged one.
 */
import fs from 'node:fs'
import { expect, test, vi } from 'vitest'
import { findQueueFile } from '../../main/queue-files'
import { silence } from '../test-tools/silence'
import { removeRecords, removeTasks } from './store-access'

// The throw makes `findTaskStore` give null, which sends every call here to the JSON files.
vi.mock('../unified-queue-manager', () => ({
  getUnifiedQueueManager: () => {
    throw new Error('there is none')
  },
}))

test('without a task store the cleaner changes the files themselves', async () => {
  const logger = silence()
  const [queueFile, recordsFile] = ['print-queue.json', 'print-records.json'].map(findQueueFile)
  const read = (file = '') => fs.readFileSync(file, 'utf8')
  const isOld = ({ id }: { id: string }) => id === 'old'
  const old = { id: 'old' }
  fs.mkdirSync(findQueueFile('.'), { recursive: true })
  expect([await removeTasks(isOld), await removeRecords(isOld)]).toEqual([[], []])

  fs.writeFileSync(String(queueFile), JSON.stringify({ queue: [old, { id: 'new' }] }))
  // `partial` holds the same id but is not named in the call below, and `kept` is no list of
  // records; both must survive the rewriting.
  fs.writeFileSync(String(recordsFile), JSON.stringify({ success: [old], partial: [old], kept: 1 }))
  expect(await removeTasks(isOld)).toEqual([old])
  expect(await removeRecords(isOld, ['success', 'failed'])).toEqual([old])
  expect(JSON.parse(read(queueFile)).queue).toEqual([{ id: 'new' }])
  expect(JSON.parse(read(recordsFile))).toEqual({ success: [], partial: [old], kept: 1 })
  expect(logger.error).not.toHaveBeenCalled()

  // JSON that breaks off is logged once and left as it is, because writing an empty queue over it
  // would destroy what remains.
  fs.writeFileSync(String(queueFile), '{"queue":[')
  expect([await removeTasks(isOld), read(queueFile)]).toEqual([[], '{"queue":['])
  expect(logger.error).toHaveBeenCalledTimes(1)
})
