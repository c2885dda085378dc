import deployment from '../../../deployment.json'

/** A company as the merchants' side of the service knows it. Its numbers are not those of the printing platform. */
export interface Company {
  tenant_id: number
  fullname: string
  /** where its administration lies on the store site */
  domain: string
  /** its `tenant_id` on the printing platform; null until a store of it prints */
  platform_id: number | null
  stores: CompanyStore[]
}

export interface CompanyStore {
  store_id: number
  store_name: string
  /** its `store_id` on the printing platform; null until it is opened there */
  platform_id: number | null
}

/** What a phone's check tells of its holder. A phone that is not listed belongs to a newcomer. */
export interface Merchant {
  phone: string
  /** for the one who tries the program */
  who: string
  user_id: number | null
  user_type: 'new' | 'old' | 'zombie'
  /** `tenant_id` of the companies that are his, and of those that employ him */
  owns: number[]
  works_for: number[]
  source_device: number
  source_place: number
  mobile_occupied: boolean
  mobile_reuse_blocked: boolean
}

export interface StoreOpening {
  tenant_id: number
  store_id: number
  phone: string
  username: string
  password: string
  begun_at: string
}

export interface OpeningRules {
  /** address of the store-opening agent; without one the business API opens stores itself */
  agent: string
  /** milliseconds until a new store is there */
  takes: number
  /** the administrator's password, told with the answer; empty: the initial one, which is not told */
  password: string
}

export interface MerchantSide {
  companies: Company[]
  phones: Merchant[]
  opening_rules: OpeningRules
  /** stores that are being made */
  openings: StoreOpening[]
}

export const merchant = (phone: string, who: string, more: Partial<Merchant> = {}): Merchant => ({
  phone,
  who,
  user_id: null,
  user_type: 'old',
  owns: [],
  works_for: [],
  source_device: 1,
  source_place: 1,
  mobile_occupied: false,
  mobile_reuse_blocked: false,
  ...more,
})

const store = (store_id: number, store_name: string, platform_id: number | null = null) => ({
  store_id,
  store_name,
  platform_id,
})

/**
 * The first two companies have each other's number on the printing platform, so that a mix-up shows. Only a
 * pair of company and store tells on which side it was given.
 */
export const merchantSide = (): MerchantSide => ({
  companies: [
    {
      tenant_id: 1002,
      fullname: '青石数码图文',
      domain: 'qingshi',
      platform_id: 1001,
      stores: [
        store(2002, '大学路店', 2001),
        store(2001, '车站店', 2002),
        store(2004, '青石软件园店'),
      ],
    },
    {
      tenant_id: 1001,
      fullname: '南山快印',
      domain: 'nanshan',
      platform_id: 1002,
      stores: [store(2005, '北门店', 2003)],
    },
    {
      tenant_id: 1003,
      fullname: '晨光文印社(总部)',
      domain: 'chenguang',
      platform_id: null,
      stores: [store(2006, '晨光老街店'), store(2007, '晨光图书馆店')],
    },
  ],
  phones: [
    merchant('13800000000', 'one company', { user_id: 501, owns: [1002] }),
    merchant('13900000000', 'several companies', {
      user_id: 502,
      owns: [1001, 1003],
      works_for: [1002],
    }),
    merchant('13800000003', 'no company', { user_id: 503 }),
    merchant('13800000004', 'long inactive', { user_id: 504, user_type: 'zombie', owns: [1003] }),
    merchant('13700000000', 'employee only', { user_id: 505, works_for: [1002] }),
    merchant('13800000006', 'new, but the number is occupied', {
      user_type: 'new',
      mobile_occupied: true,
    }),
    merchant('13800000007', 'long inactive, old data blocked', {
      user_id: 507,
      user_type: 'zombie',
      owns: [1003],
      mobile_reuse_blocked: true,
    }),
    merchant('13800000008', 'quick login', {
      user_id: 508,
      owns: [1003],
      source_device: 2,
      source_place: 9,
    }),
  ],
  opening_rules: {
    agent: `https://${deployment.storeOpeningHosts[0]}?access-token=agent-of-the-simulation`,
    takes: 5000,
    password: '',
  },
  openings: [],
})
