import { json } from '../replies'
import type { Addresses } from '.'

export const release: Addresses = {
  'GET /api/platform/update/check': ({ shop: { release }, query }) => {
    const news = release?.channel === query.channel && release?.version !== query.current_version
    const data = release && news ? { hasUpdate: true, manifest: release } : { hasUpdate: false }
    return json(200, { code: 200, message: 'ok', data })
  },

  'POST /api/platform/update/report': () => json(200, { code: 200, message: 'ok' }),
}
