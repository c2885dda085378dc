import type { DeploymentValues } from '../i18n/deployment-values'
import { readPackagedJson } from './packaged-files'

/** The addresses of one environment; all are bases without a trailing slash. */
export interface EnvironmentAddresses {
  /** the business API */
  api: string
  storeApi: string
  /** the merchants' store sites */
  storeSite: string
  /** the order server's socket; its path is `/ws` */
  orderServer: string
}

/** Everything that differs from one operator of the service to the next. */
export interface Deployment {
  environments: { prod: EnvironmentAddresses; test: EnvironmentAddresses }
  /** the release platform: scheme, host and optional port */
  releasePlatform: string
  /** the page may reach every sub-domain of these: test, production, second production */
  serviceDomains: [string, string, string]
  /** hosts that open stores: production, second production, test */
  storeOpeningHosts: [string, string, string]
  /** where an operator finds the latest installer by hand */
  manualDownload: string
  /** what the texts say about the operator of the service */
  texts: DeploymentValues
}

const FILE = 'deployment.json'

let deployment: Deployment | undefined

/** The deployment of this run, from `deployment.json`; read once. A wrong guess would be another cloud. */
export function getDeployment(): Deployment {
  deployment ??= read()
  return deployment
}

let pageDeployment: Deployment | undefined

/** What the page was built with: its addresses follow no copy beside the installation. */
export function getPageDeployment(): Deployment {
  pageDeployment ??= read({ asBuilt: true })
  return pageDeployment
}

function read(options: { asBuilt?: boolean } = {}): Deployment {
  const found = readPackagedJson(FILE, { mustBeSound: true, ...options })
  if (!found?.environments) throw new Error(`${FILE} is missing or damaged: reinstall the program`)
  return found as unknown as Deployment
}
