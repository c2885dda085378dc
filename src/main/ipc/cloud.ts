import type { CloudRequests } from '../../shared/bridge/requests'
import { getDeployment } from '../../shared/deployment'
import { createInCloud } from './create-in-cloud'
import { handleRequests } from './handle'

/** Answers the requests about the cloud that the page cannot make by itself. */
export function register() {
  handleRequests<CloudRequests>({
    'create-in-cloud': createInCloud,
    'get-deployment-texts': () => getDeployment().texts,
  })
}
