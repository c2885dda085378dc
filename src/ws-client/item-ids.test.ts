import { expect, test } from 'vitest'
import type { OrderData } from '../shared/records/order-data'
import { itemIdsOf } from './item-ids'

test.each<[string, OrderData, unknown[]]>([
  [
    'lines and files, each id once',
    { items: [{ order_item_id: 11 }, { id: 12 }], files: [{ order_item_id: 11 }] },
    [11, 12],
  ],
  [
    'a number and its text',
    { order_items: [{ order_item_id: 11 }], files: [{ belong_detail_id: '11' }] },
    [11, '11'],
  ],
  ['the order itself', { order_item_id: 7, id: 5 }, [7]],
  ['its item data', { items: [{}], item_data: { order_item_id: 8 }, id: 5 }, [8]],
  ['nothing', { items: 'none', files: [null, { order_item_id: {} }] } as never, []],
])('%s names the items to confirm', (_, order, ids) => {
  expect(itemIdsOf(order)).toEqual(ids)
})
