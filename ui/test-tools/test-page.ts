import { createPinia, setActivePinia } from 'pinia'
import { vi } from 'vitest'
import type { ApiEnvelope } from '../../src/shared/records/cloud'
import { ensureLocale } from '../i18n'
import { FakeMainProcess } from './fake-main-process'

type CloudReply = ApiEnvelope | { status: number; body?: unknown } | 'unreachable' | 'silent'

/** What the cloud was asked, and how it answers from now on. */
export class FakeCloud {
  readonly asked: { path: string; body: Record<string, unknown>; token: string | undefined }[] = []
  readonly replies: Record<
    string,
    CloudReply | ((body: Record<string, unknown>) => CloudReply | Promise<CloudReply>)
  > = {}

  readonly fetch = async (address: string, { body, headers, signal }: RequestInit = {}) => {
    // In tests the page counts as one of the development server.
    const path = new URL(address, 'http://page').pathname.replace('/__api', '')
    const sent = JSON.parse(String(body ?? '{}'))
    const { Authorization: token } = (headers ?? {}) as Record<string, string>
    this.asked.push({ path, body: sent, token })
    const given = this.replies[path] ?? { success: true, code: 200 }
    const reply = typeof given === 'function' ? await given(sent) : given
    if (reply === 'unreachable') throw new TypeError('Failed to fetch')
    if (reply === 'silent') {
      await new Promise((_, fail) => signal?.addEventListener('abort', () => fail(signal.reason)))
    }
    const { status, body: content } = (
      typeof reply === 'object' && 'status' in reply ? reply : { status: 200, body: reply }
    ) as { status: number; body?: unknown }
    const text = typeof content === 'string' ? content : JSON.stringify(content ?? {})
    return new Response(text, { status })
  }

  bodiesOf(path: string) {
    return this.asked.filter((request) => request.path === path).map(({ body }) => body)
  }
}

/** A page without screens for tests of what stands behind them: fresh stores, storage, bridge and cloud. */
export async function setUpPage() {
  const main = new FakeMainProcess()
  const cloud = new FakeCloud()
  localStorage.clear()
  location.hash = ''
  vi.stubGlobal('appBridge', main.bridge)
  vi.stubGlobal('fetch', cloud.fetch)
  for (const level of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {})
  }
  setActivePinia(createPinia())
  await ensureLocale('zh-CN')
  return { main, cloud }
}
