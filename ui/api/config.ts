import deployment from '../../deployment.json'

const { api, storeSite } = deployment.environments.prod
const [, productionDomain] = deployment.serviceDomains

/** How the page talks to the business API. It is built for one cloud, whatever the main process follows. */
export const API_CONFIG = {
  /** empty in development, where the page's own server hands the calls on */
  BASE_URL: import.meta.env.DEV ? '' : api,
  /** for the record of the uninstall helper */
  FULL_BASE_URL: api,
  DEV_API_PREFIX: '/__api',
  TIMEOUT: 30_000,
  HEADERS: { 'Content-Type': 'application/json', Accept: 'application/json' },
  AUTH: {
    TOKEN_KEY: 'access_token',
    TOKEN_HEADER: 'Authorization',
    TOKEN_PREFIX: 'Bearer ',
  },
  /** "path": a store's administration lies behind its domain under STORE_PATH_BASE, else on a host of its own */
  STORE_URL_MODE: 'path' as 'path' | 'host',
  STORE_PATH_BASE: `${storeSite}/`,
  STORE_DOMAIN_SUFFIX: `.${productionDomain}`,
} as const
