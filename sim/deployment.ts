import fs from 'node:fs'

/**
 * The deployment settings that point the terminal's main process at a simulated cloud. They lie beside the
 * installation, as a real deployment's would.
 */
export function deploymentFor(cloud: string) {
  const addresses = {
    api: cloud,
    storeApi: cloud,
    storeSite: cloud,
    orderServer: `${cloud.replace('http', 'ws')}/ws`,
  }
  return { environments: { prod: addresses, test: addresses }, releasePlatform: cloud }
}

/**
 * The page is built once, for fixed addresses, while every simulated PC has a cloud of its own: its
 * browser finds those hosts at its own cloud.
 */
export function hostRulesFor(cloud: string): string {
  const deployment = JSON.parse(fs.readFileSync('deployment.json', 'utf8'))
  const { api, storeApi, storeSite } = deployment.environments.prod
  const hosts = [api, storeApi, storeSite, deployment.releasePlatform].map(
    (address) => new URL(address).hostname,
  )
  return [...hosts, ...deployment.storeOpeningHosts]
    .map((host) => `MAP ${host}:80 ${new URL(cloud).host}`)
    .join(',')
}
