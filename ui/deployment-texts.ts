import deployment from '../deployment.json'
import type { DeploymentValues } from '../src/i18n/deployment-values'
import { bridge } from './bridge'

let texts: DeploymentValues = deployment.texts
let reading: Promise<void> | undefined

/** Asks once what stands beside this installation. Where nobody can tell, what the page was built with stays. */
export function readDeploymentTexts(): Promise<void> {
  reading ??= bridge.getDeploymentTexts().then(
    (own) => {
      texts = own
    },
    (error) => console.warn('[i18n] the texts are those of the build:', error),
  )
  return reading
}

/** What the texts say about the operator of the service. They are read before the first language is there. */
export const deploymentTexts = () => texts
