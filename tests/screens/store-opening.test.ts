import type { Cloud } from '../../sim/cloud'
import { deed } from './deed'
import { CODE, mainButton, NEWCOMER, newcomer } from './newcomer'
import { screen } from './screen'
import type { Stage } from './studio'

/** of the simulated cloud's merchants */
const OWNER = '13800000000'
const OWNER_OF_TWO = '13900000000'
const WITHOUT_COMPANY = '13800000003'
const LONG_AWAY = '13800000004'
const QUICK = '13800000008'

async function register(stage: Stage) {
  await mainButton(stage).click()
  await stage.page.locator('.phone-verify p .el-button').click()
  await stage.page.locator('.register').waitFor()
}
async function identify(stage: Stage, phone: string) {
  await register(stage)
  const { page } = stage
  await page.locator('.register input').first().fill(phone)
  await page.locator('.register input').nth(1).fill(CODE)
  await mainButton(stage).click()
}
const inputs = ({ page }: Stage) => page.locator('.opening input')

async function openNewStore(stage: Stage, company = '梧桐图文') {
  await inputs(stage).first().fill(company)
  await inputs(stage).nth(1).fill('梧桐路店')
  await mainButton(stage).click()
}

screen('registration', {
  'the phone': { ...newcomer(), until: register },
  'a merchant with companies': {
    ...newcomer(),
    until: async (stage) => {
      await identify(stage, OWNER_OF_TWO)
      await stage.page.locator('.identity li').first().waitFor()
    },
  },
  'one who was away for long': {
    ...newcomer(),
    until: async (stage) => {
      await identify(stage, LONG_AWAY)
      await stage.page.locator('.identity button').first().waitFor()
    },
  },
  'an account is made': {
    ...newcomer((cloud) => cloud.answer('/auth/tenant/register-com-user', { hang: true })),
    until: async (stage) => {
      await identify(stage, NEWCOMER)
      await stage.page.locator('.register > .waiting').waitFor()
    },
  },
  'the names are refused': {
    ...newcomer(),
    until: async (stage) => {
      await identify(stage, NEWCOMER)
      await inputs(stage).first().fill('南山快印')
      await inputs(stage).nth(1).fill('总店')
      await mainButton(stage).click()
      await stage.page.locator('.opening .error').waitFor()
    },
  },
  'a known merchant chooses': {
    ...newcomer(),
    until: async (stage) => {
      await identify(stage, LONG_AWAY)
      await stage.page.locator('.identity button').first().click()
      await inputs(stage).first().click()
      await stage.page.getByRole('option').first().waitFor()
    },
  },
  'his company is taken as it is': {
    ...newcomer(({ store }) => {
      const quick = store.phones.find(({ phone }) => phone === QUICK)
      quick?.owns.push(1002)
    }),
    until: async (stage) => {
      await identify(stage, QUICK)
      await stage.page.locator('.identity .el-button').nth(1).click()
      await stage.page.locator('.opening .el-select').waitFor()
    },
  },
  'the store is being made': {
    ...newcomer(({ store }) => {
      store.opening_rules.takes = 1e9
    }),
    until: async (stage) => {
      await identify(stage, NEWCOMER)
      await openNewStore(stage)
      await stage.page.locator('.creating').waitFor()
    },
  },
  'the store is there': {
    ...newcomer(),
    until: async (stage) => {
      await identify(stage, QUICK)
      await stage.page.locator('.identity .el-button').nth(1).click()
      await mainButton(stage).click()
      await stage.page.locator('.creating .ready').waitFor()
    },
  },
})

async function toStores(stage: Stage, phone = OWNER) {
  const { page } = stage
  await mainButton(stage).click()
  await page.locator('section input').first().fill(phone)
  await page.locator('section input').nth(1).fill(CODE)
  await mainButton(stage).click()
  await page.locator('section .el-select').waitFor()
  await mainButton(stage).click()
  await page.locator('.store-bind').waitFor()
}
const card = ({ page }: Stage) => page.getByRole('radio')
/** The tab for a new store. */
const create = ({ page }: Stage) => page.getByRole('tab').nth(1).click()

/** More than the window is high, and one that is too long for its line. */
const withManyStores = ({ store }: Cloud) => {
  const places = [
    '人民路',
    'Riverside Campus Library',
    '火车站南广场 24 小时',
    '政务服务中心',
    '师范学院',
  ]
  store.companies[0]?.stores.push(
    ...places.map((place, nth) => ({
      store_id: 2101 + nth,
      store_name: `${place}自助打印店`.repeat(nth === 3 ? 5 : 1),
      platform_id: 2901 + nth,
    })),
  )
}

screen('store binding', {
  'a store is chosen': {
    ...newcomer(withManyStores),
    until: async (stage) => {
      await toStores(stage)
      await card(stage).nth(5).click() // the one with the longest name
    },
  },
  'none has the name': {
    ...newcomer(),
    until: async (stage) => {
      await toStores(stage)
      await stage.page.locator('.search input').fill('梧桐路自助打印店'.repeat(6))
      await stage.page.locator('.empty').waitFor()
    },
  },
  'the stores do not come': {
    ...newcomer((cloud) => cloud.answer('/auth/tenant/get-stores', { status: 500 })),
    until: async (stage) => {
      await toStores(stage)
      await stage.page.locator('.empty').waitFor()
    },
  },
  'the company has none': {
    ...newcomer(({ store }) => {
      for (const one of store.companies[0]?.stores ?? []) one.platform_id = null
    }),
    until: async (stage) => {
      await toStores(stage)
      await stage.page.locator('.empty').waitFor()
    },
  },
  'a name is refused': {
    ...newcomer(),
    until: async (stage) => {
      await toStores(stage)
      await create(stage)
      await stage.page.locator('.create-panel input').fill('我的门店')
      await mainButton(stage).click()
      await stage.page.locator('.create-panel .el-form-item__error').waitFor()
    },
  },
  'a new one is being made': {
    ...newcomer((cloud) => cloud.answer('/auth/tenant/get-erp-stores', { hang: true })),
    until: async (stage) => {
      await toStores(stage)
      await create(stage)
      await stage.page.locator('.create-panel input').fill('梧桐路店')
      await mainButton(stage).click()
      await stage.page.locator('.el-message-box .el-button--primary').click()
      await stage.page.locator('.create-panel .empty').waitFor()
    },
  },
})

const isCreating = ({ page }: Stage) => page.locator('.creating').waitFor()
/** The new store is still being made when the operator looks. */
const patientNewcomer = newcomer(({ store }) => {
  store.opening_rules.takes = 1e9
})

let attempts = 0
deed('a first store is opened', {
  asks: ['/auth/tenant/check-open-store', '/activity/coupon/qvd-open-store'],
  ...patientNewcomer,
  first: async (stage) => {
    await identify(stage, WITHOUT_COMPANY)
    await stage.page.locator('.identity').waitFor()
    await mainButton(stage).click()
    await inputs(stage).first().waitFor()
  },
  act: (stage) => {
    // What the cloud answered too late is done all the same, and its name is taken.
    attempts += 1
    return openNewStore(stage, `梧桐图文 ${attempts}`)
  },
  done: isCreating,
})

deed('one more store is opened', {
  asks: ['/activity/coupon/qvd-open-store'],
  ...patientNewcomer,
  first: async (stage) => {
    await toStores(stage)
    await create(stage)
  },
  act: async (stage) => {
    await stage.page.locator('.create-panel input').fill('梧桐路店')
    await mainButton(stage).click()
    await stage.page.locator('.el-message-box .el-button--primary').click()
  },
  done: isCreating,
})
