import { expect, test } from 'vitest'
import { placeOf } from './order-place'

test.each([
  [' Front Desk Laser ', 'Front Desk Laser'],
  [' ', null],
  [undefined, null],
])('an order for the printer %j goes to %j', (target_printer, printer) => {
  expect(placeOf(7, { target_printer }).targetPrinter).toBe(printer)
})
