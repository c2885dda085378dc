import type { Account, Shop, Store } from './shop'

const store = (store_id: number, tenant_id: number, store_name: string): Store => ({
  store_id,
  tenant_id,
  store_name,
  business_hours_mode: 1,
  business_hours: { start: '09:00', end: '18:00' },
})

const account = (id: number, username: string, mobile: string, store_id: number): Account => ({
  id,
  username,
  password: 'demo1234',
  mobile,
  store_id,
  roles: ['店长'],
})

/** One for each road into a terminal, which belongs to the first store unless told otherwise. */
export const people = (): Pick<Shop, 'merchants' | 'stores' | 'accounts'> => ({
  merchants: [
    { tenant_id: 1001, company_name: '青石数码图文' },
    { tenant_id: 1002, company_name: '南山快印' },
  ],
  stores: [store(2001, 1001, '大学路店'), store(2002, 1001, '车站店'), store(2003, 1002, '北门店')],
  accounts: [
    account(1, 'demo', '13800000000', 2001),
    // One phone in two companies.
    account(2, 'lin_daxue', '13900000000', 2001),
    account(3, 'lin_chezhan', '13900000000', 2002),
    account(4, 'lin_beimen', '13900000000', 2003),
    { ...account(5, 'u8f3k2x91', '13700000000', 2001), is_init: 1 },
  ],
})
