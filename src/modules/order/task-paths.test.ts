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
