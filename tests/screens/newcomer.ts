import type { Cloud } from '../../sim/cloud'
import { snapshot } from './print-jobs'
import type { Setting, Stage } from './studio'

/** Every phone has got this code. */
export const CODE = '135790'
/** a phone that the cloud has never heard of */
export const NEWCOMER = '13811112222'

/** A terminal that was never set up, whose queue nobody has started yet. */
const brandNew = {
  'get-onboarding-completed': { value: false },
  'get-all-queue-and-records': snapshot({ isPaused: true }),
} satisfies Setting['main']

/** The wizard on a terminal that belongs to no store, with a cloud that makes new ones at once. */
export const newcomer = (more: (cloud: Cloud) => void = () => {}): Setting => ({
  at: '/onboarding',
  main: brandNew,
  cloud: (cloud) => {
    const { store } = cloud
    const phones = [NEWCOMER, ...store.phones.map(({ phone }) => phone)]
    store.new_devices_join_store = null
    store.opening_rules.takes = 0
    store.sms_codes = phones.map((phone) => ({ phone, code: CODE, scene: 'register' }))
    more(cloud)
  },
})

/** The step's one filled button, whatever the language calls it. */
export const mainButton = ({ page }: Stage) =>
  page.locator('section .el-button--primary.el-button--large')
