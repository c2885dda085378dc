import os from 'node:os'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import {
  buildPickupCodePath,
  buildPrintUrl,
  isPhotoPrintOrder,
  sanitizeFileName,
} from './task-paths'

afterEach(() => vi.restoreAllMocks())

test.each([
  ['', 'unknown'],
  [0, 'unknown'],
  ['???', 'file'],
  ['\\\\server\\Front desk', 'server_Front_desk'],
  ['contract\u0000\u0007 v1..', 'contract_v1'],
  ['..', 'file'],
  ['a:\u3000 b__<c>.pdf', 'a_b_c_.pdf'],
  [`${'a'.repeat(120)}.pdf`, `${'a'.repeat(96)}.pdf`],
  [`${'a'.repeat(120)}.long-extension`, 'a'.repeat(100)],
  ['a'.repeat(120), 'a'.repeat(100)],
])('%j becomes a name that Windows takes', (name, expected) => {
  expect(sanitizeFileName(name)).toBe(expected)
})

test('the files of an order lie in one folder for each printer', () => {
  expect(buildPrintUrl('/d', 'S1', 7, 'my file.pdf', '\\\\pc\\Front')).toBe(
    path.join('/d', 'S1_pc_Front', 'S1_7_my_file.pdf'),
  )
  expect(buildPickupCodePath('/d', 'S1', '\\\\pc\\Front')).toBe(
    path.join('/d', 'S1_pc_Front', 'pickup_code.pdf'),
  )
  expect(buildPrintUrl('', null, undefined, '')).toBe(
    path.join(os.tmpdir(), 'default_default', 'default_default_file'),
  )
})

test('long names fit into a file system, keep their ending, and stay apart', () => {
  const long = (text: string) => text.repeat(50)
  const pathOf = (item: string) =>
    buildPrintUrl('/d', long('单号'), item, `${long('名字')}.pdf`, long('门店'))
  const paths = [pathOf(`${long('项')}1`), pathOf(`${long('项')}2`)]
  expect(new Set(paths).size).toBe(2)
  for (const file of paths) {
    expect(path.dirname(file)).toBe(
      path.dirname(buildPickupCodePath('/d', long('单号'), long('门店'))),
    )
    expect(path.extname(file)).toBe('.pdf')
    // The downloader writes beside it under a name that is 30 letters longer.
    for (const part of file.split('/')) expect(Buffer.byteLength(part)).toBeLessThanOrEqual(225)
  }
})

test.each([
  [null, false],
  [{ printer_type: 1, items: null }, false],
  [{ printer_type: 2 }, true],
  [{ printer_type: '2' }, false],
  [{ items: [{ product_type: 1 }, { product_type: 2 }] }, true],
])('%j: a photo order is %s', (order, expected) => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  expect(isPhotoPrintOrder(order)).toBe(expected)
})
