import { forget, keptText } from '../browser-storage'

/** Time for whoever asked to show the refusal before the page changes. */
const NAVIGATION_DELAY = 100

/** A refusal of these says nothing about the login that stands. */
const exempt = [
  '/auth/auto-auth/login',
  '/auth/auto-auth/check-account',
  '/auth/password-reset/',
  '/auth/tenant/',
  '/print/file-config/get-config',
]
export const isAuthExemptPath = (path: string) => exempt.some((part) => path.includes(part))

const listeners = new Set<() => void>()
/** Tells whoever holds the login in memory that it has ended. */
export const onForcedLogout = (listener: () => void) => listeners.add(listener)

let isPending = false

/** The wizard, and the pages that it opens: their addresses name it. */
const isInWizard = () => location.hash.includes('onboarding')

/** The cloud has refused a request's login: that login ends, and no newer one. */
export function endLoginOf(token: string, path: string) {
  if (isPending || token !== keptText('access_token')) return
  if (isInWizard()) {
    // It needs none: the next press goes without, and what the wizard has gathered stays.
    forget('access_token')
    return tellAll()
  }
  if (isAuthExemptPath(path)) return
  isPending = true
  forget('access_token', 'terminalInfo', 'remembered_username')
  tellAll()
  setTimeout(() => {
    isPending = false
    location.hash = '#/login'
  }, NAVIGATION_DELAY)
}

function tellAll() {
  for (const tell of listeners) tell()
}
