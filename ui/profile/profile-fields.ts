import type { UserInfo } from '../api/records'
import { t } from '../i18n'

/** The first of several fields that says something in words. */
const first = (profile: UserInfo, ...names: string[]): string => {
  const value = names.map((name) => profile[name]).find((said) => said && typeof said !== 'object')
  return value === undefined ? '' : String(value)
}

function genderOf(profile: UserInfo): string {
  const code = first(profile, 'gender', 'sex')
  if (code === '1') return t('profile.male')
  return code === '2' ? t('profile.female') : ''
}

function rolesOf({ role, roles, role_name }: UserInfo): string {
  if (Array.isArray(role)) return role.join(', ')
  if (role) return String(role)
  if (Array.isArray(roles)) return roles.join(', ')
  return role_name ? String(role_name) : ''
}

/** What the cloud knows of an account, under whichever names it sends it. */
export const readProfile = (profile: UserInfo) => ({
  loginName: first(profile, 'username', 'login_name'),
  realName: first(profile, 'name', 'real_name', 'full_name'),
  gender: genderOf(profile),
  phone: first(profile, 'phone', 'mobile', 'telephone'),
  email: first(profile, 'email', 'mail'),
  role: rolesOf(profile),
  store: first(profile, 'store', 'shop', 'store_name'),
  picture: first(profile, 'avatar', 'avatar_url', 'head_img', 'headimgurl').trim(),
  // Rare characters are two units long.
  initial: [
    ...first(profile, 'username', 'login_name', 'name', 'real_name'),
    'U',
  ][0]?.toUpperCase(),
})
