/*
 * Writes a queue file in different conditions and reads it both as queue data and as print
 * records. Either way the lists must be there, with an error text for damaged content alone.
 */
import fs from 'node:fs'
import { expect, test, vi } from 'vitest'
import { findQueueFile, getPrintRecordsFromFile, getQueueDataFromFile } from './queue-files'

const file = findQueueFile('some-file.json')
const lists = { success: [], partial: [], failed: [] }

test.each([
  ['missing', undefined, { queue: [] }, lists],
  ['blank', ' \n', { queue: [] }, lists],
  [
    'damaged',
    '{',
    { queue: [], error: expect.any(String) },
    { ...lists, error: expect.any(String) },
  ],
  ['of a later version', '{"more":1}', { queue: [], more: 1 }, { ...lists, more: 1 }],
])('a file that is %s has every list', async (_, text, queueData, records) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // The missing case has to stay first in the table, because the later ones leave their file
  // behind.
  if (text !== undefined) {
    fs.mkdirSync(findQueueFile('.'), { recursive: true })
    fs.writeFileSync(file, text)
  }
  expect(await getQueueDataFromFile(file)).toMatchObject(queueData)
  expect(await getPrintRecordsFromFile(file)).toMatchObject(records)
})
