import { getEnvConfig } from './environment'

const { API_BASE_URL, WEBSOCKET_URL } = getEnvConfig()

/** How the main process talks to the business API; fixed for the run. Times in milliseconds. */
export const SHARED_API_CONFIG = {
  BASE_URL: API_BASE_URL,
  WEBSOCKET_URL,
  TIMEOUT: 30_000,
  MAX_RETRIES: 3,
  RATE_LIMIT: { MAX_REQUESTS: 100, TIME_WINDOW: 60_000 },
  HEADERS: { 'Content-Type': 'application/json', Accept: 'application/json' },
  AUTH: {
    TOKEN_KEY: 'access_token',
    TOKEN_HEADER: 'Authorization',
    TOKEN_PREFIX: 'Bearer ',
    LOGIN_ENDPOINT: '/auth/auto-auth/login',
    LOGOUT_ENDPOINT: '/auth/auto-auth/logout',
    REFRESH_ENDPOINT: '/auth/auto-auth/refresh',
  },
}

export type ApiConfig = typeof SHARED_API_CONFIG
