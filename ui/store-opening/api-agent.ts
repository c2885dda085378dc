import { reactive } from 'vue'
import type { CloudId } from '../../src/shared/records/cloud'
import { newestOnly } from '../actions'
import { getApiAgent } from '../api/merchants'
import type { ApiAgent } from '../api/records'
import { accepted } from './accepted'

/** Who opens stores, and what a new one subscribes to. */
export interface OpeningAgent {
  /** empty: the business API opens stores itself */
  apiAgentBaseUrl: string
  storeParams: NonNullable<ApiAgent['store_params']>
}

export function useApiAgent() {
  const agent: OpeningAgent = reactive({
    apiAgentBaseUrl: '',
    storeParams: {
      unit: 'month',
      duration: 9999,
      product_id: 99,
      open_store_path: '',
      open_store_status_path: '',
    },
  })
  const ask = newestOnly()

  /** Never fails: without an answer all stays as it is. */
  async function fetchApiAgent(userId?: CloudId | null): Promise<void> {
    const isNewest = ask()
    try {
      const { data = {} } = accepted(await getApiAgent(userId || 0), 'refused')
      if (!isNewest()) return
      if (data.api_agent) agent.apiAgentBaseUrl = data.api_agent.replace(/\/$/, '')
      if (data.store_params) agent.storeParams = data.store_params
    } catch (error) {
      console.error('获取开店基础域名失败:', error)
    }
  }

  return { agent, fetchApiAgent }
}
