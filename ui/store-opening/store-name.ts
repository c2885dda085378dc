import type { MessageKey } from '../../src/i18n/catalogue-keys'
import { t } from '../i18n'

const inOneForm = (name: string) => name.replace(/\s/g, '').toLowerCase()

/** Names that tell no store from another, in the form in which names are compared. */
export const GENERIC_STORE_NAMES = new Set(
  [
    ...['总店', '旗舰店', '分店', '门店', '店铺', '新店', '本店', '老店', '商店', '小店'],
    ...['中心店', '加盟店', '直营店', '形象店', '标准店', '主力店', '首店'],
    ...['一店', '二店', '三店', '四店', '五店', '1店', '2店', '3店'],
    ...['默认门店', '我的门店', '测试门店', '门店名称', '打印店', '文印店', '图文店'],
    ...['main store', 'main shop', 'flagship store', 'flagship shop', 'store', 'shop'],
    'test store',
  ].map(inOneForm),
)

export type StoreNameProblem = 'empty' | 'tooShort' | 'generic'

const SHORTEST = 4

/** Why a store cannot have this name; null when it can. */
export function checkStoreName(name?: string | null): StoreNameProblem | null {
  const trimmed = name?.trim() ?? ''
  if (!trimmed) return 'empty'
  if (trimmed.length < SHORTEST) return 'tooShort'
  return GENERIC_STORE_NAMES.has(inOneForm(trimmed)) ? 'generic' : null
}

const reasons: Record<StoreNameProblem, MessageKey> = {
  empty: 'register.storeNameRequired',
  tooShort: 'register.storeNameTooShort',
  generic: 'register.storeNameGeneric',
}

/** The same in words; empty for a good name. */
export function storeNameComplaint(name?: string | null): string {
  const problem = checkStoreName(name)
  return problem ? t(reasons[problem]) : ''
}
