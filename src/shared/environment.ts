import { type EnvironmentAddresses, getDeployment } from './deployment'
import { readPackagedJson } from './packaged-files'

export const VALID_ENVS = ['test', 'prod'] as const
export type AppEnv = (typeof VALID_ENVS)[number]

const endpoints = ({ api, storeApi, orderServer }: EnvironmentAddresses) => ({
  API_BASE_URL: api,
  STORE_API_URL: storeApi,
  WEBSOCKET_URL: orderServer,
})

const { environments } = getDeployment()

export const ENV_DOMAINS = {
  test: endpoints(environments.test),
  prod: endpoints(environments.prod),
}

/** The installer registers the program under these ids; notifications must name the same ones. */
export const ENV_APP_IDS = {
  test: 'com.quellbay.selfservice.test',
  prod: 'com.quellbay.selfservice',
} as const

/** A mistyped name must never lead a shop's terminal to the development cloud. */
export function normalizeEnv(env: unknown): AppEnv {
  return env === 'test' ? 'test' : 'prod'
}

let packagedEnv: string | undefined

/** `APP_ENV` of the packaged file; a missing or broken file is looked for again at each call. */
export function readEnvFile(): string | undefined {
  if (packagedEnv === undefined) {
    const found = readPackagedJson('env-config.json') as { APP_ENV?: unknown } | null | undefined
    if (typeof found?.APP_ENV === 'string') packagedEnv = found.APP_ENV
  }
  return packagedEnv
}

export function resolveAppEnv(): AppEnv {
  return normalizeEnv(process.env.APP_ENV || readEnvFile())
}

export function getEnvConfig() {
  const env = resolveAppEnv()
  return { env, ...ENV_DOMAINS[env] }
}

export function getAppId(): string {
  return ENV_APP_IDS[resolveAppEnv()]
}
