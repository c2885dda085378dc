import { expect, test } from 'vitest'
import { matchPrinter } from './printer-match'

const installed = [
  { name: '\\\\BACK-OFFICE\\Laser 2' },
  { name: 'Front Desk Laser' },
  { name: 'Photo (copy 1)', displayName: '照片打印机' },
  { name: '', displayName: '' },
]
const bare = (name: string) => name.replace(/^\\\\[^\\]*\\/, '').replace(/\\+$/, '')

test.each([
  [{ name: ' front desk laser ' }, 'Front Desk Laser'],
  // The exact alias counts more than a part of the name.
  [{ name: 'Laser', alias: '照片打印机' }, 'Photo (copy 1)'],
  [{ name: 'Laser', alias: null }, '\\\\BACK-OFFICE\\Laser 2'],
  [{ name: 'Old name', alias: 'Desk Laser' }, 'Front Desk Laser'],
  [{ name: '\\\\SHOP\\Front Desk' }, 'Front Desk Laser'],
  [{ name: 'Old name', alias: '\\\\SHOP\\Photo' }, 'Photo (copy 1)'],
  [{ name: 'Plotter', alias: '' }, undefined],
  [{}, undefined],
])('%j is %s', (wanted, name) => {
  expect(matchPrinter(wanted, installed, bare)?.name).toBe(name)
})
