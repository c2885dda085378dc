import type { Deployment } from './deployment'

const webOrigins = (host: string) => [`http://${host}`, `https://${host}`]
const origins = (addresses: string[]) =>
  addresses.flatMap((address) => webOrigins(new URL(address).host))

/** Whom the operator's page may talk to. */
function connections(deployment: Deployment): string[] {
  const { prod, test } = deployment.environments
  const orderServers = [test, prod].map(({ orderServer }) => new URL(orderServer).host)
  return [
    ...origins([deployment.releasePlatform]),
    ...orderServers.map((host) => `ws://${host}`),
    ...orderServers.map((host) => `http://${host}`),
    ...origins([test.api, prod.api, test.storeSite, prod.storeSite]),
    ...deployment.serviceDomains.flatMap((domain) => webOrigins(`*.${domain}`)),
    ...deployment.storeOpeningHosts.flatMap(webOrigins),
  ]
}

/** Whether the policy lets the page talk to an address, read as the browser reads it. */
export function mayConnect(address: string, deployment: Deployment): boolean {
  if (!URL.canParse(address)) return false
  const { protocol, host } = new URL(address)
  return connections(deployment).some((source) => {
    const [scheme, name = ''] = source.split('//')
    if (scheme !== protocol) return false
    return name.startsWith('*') ? host.endsWith(name.slice(1)) : host === name
  })
}

/** What the operator's page may load and whom it may talk to, as one header value. */
export function contentSecurityPolicy(deployment: Deployment): string {
  const { prod, test } = deployment.environments
  const directives: Record<string, string[]> = {
    'default-src': ["'self'"],
    'script-src': ["'self'", "'unsafe-eval'"],
    'style-src': ["'self'", "'unsafe-inline'"],
    'img-src': [
      "'self'",
      'data:',
      'blob:',
      ...origins([
        test.storeApi,
        prod.storeApi,
        test.api,
        prod.api,
        test.storeSite,
        prod.storeSite,
      ]),
    ],
    'font-src': ["'self'", 'data:'],
    'connect-src': ["'self'", ...connections(deployment)],
    'worker-src': ["'self'", 'blob:'],
    'object-src': ["'none'"],
    'base-uri': ["'self'"],
  }
  return Object.entries(directives)
    .map(([name, sources]) => `${name} ${sources.join(' ')}`)
    .join('; ')
}
