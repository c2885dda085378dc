import { expect, test } from 'vitest'
import { contentSecurityPolicy } from './content-security-policy'
import type { Deployment } from './deployment'

const environment = (name: string) => ({
  api: `https://api.${name}/v1`,
  storeApi: `https://store-api.${name}`,
  storeSite: `https://site.${name}:8443`,
  orderServer: `wss://orders.${name}/ws`,
})

test('lists the addresses of both environments as origins, in a fixed order', () => {
  const policy = contentSecurityPolicy({
    environments: { prod: environment('prod'), test: environment('test') },
    releasePlatform: 'https://releases',
    serviceDomains: ['test', 'prod', 'prod2'],
    storeOpeningHosts: ['open.prod', 'open.prod2', 'open.test'],
  } as Deployment)
  const both = (...hosts: string[]) =>
    hosts.map((host) => `http://${host} https://${host}`).join(' ')
  expect(policy).toBe(
    "default-src 'self'; " +
      "script-src 'self' 'unsafe-eval'; " +
      "style-src 'self' 'unsafe-inline'; " +
      `img-src 'self' data: blob: ${both('store-api.test', 'store-api.prod', 'api.test', 'api.prod')} ` +
      `${both('site.test:8443', 'site.prod:8443')}; ` +
      "font-src 'self' data:; " +
      `connect-src 'self' ${both('releases')} ` +
      'ws://orders.test ws://orders.prod http://orders.test http://orders.prod ' +
      `${both('api.test', 'api.prod', 'site.test:8443', 'site.prod:8443')} ` +
      `${both('*.test', '*.prod', '*.prod2', 'open.prod', 'open.prod2', 'open.test')}; ` +
      "worker-src 'self' blob:; " +
      "object-src 'none'; " +
      "base-uri 'self'",
  )
})
