import { parseEnvelope, readAnswer, readEnvelope, StatusError } from './api-answer'
import { type ApiConfig, SHARED_API_CONFIG } from './api-config'
import { type CloudReply, type Exchange, exchange, TIMEOUT_TEXT } from './api-exchange'
import { findToken, readLogin } from './api-login'
import {
  getSharedTokenFilePath,
  isMainProcess,
  readSharedToken,
  writeSharedToken,
} from './api-token'
import type { ApiEnvelope } from './records/cloud'

export { type CloudAnswer, callCloud } from './api-call'
export { SHARED_API_CONFIG } from './api-config'

interface DeviceDetails {
  device_unique_id?: string
  computer_name?: string
  os_type?: string
}

type Members = Record<string, unknown>

/** No whole reply came. */
class TransferError extends Error {
  constructor(readonly exchange: Exchange & { success: false }) {
    super(exchange.error)
  }
}

/**
 * Calls the cloud's business API: every call is a POST, every answer is checked, failures are tried
 * again. Whatever fails in the end is thrown.
 */
export class ApiClient {
  readonly isMainProcess = isMainProcess()
  /** start times of the last minute's attempts, by a clock that nobody can set */
  private requestTimes: number[] = []
  private tokenRefreshPromise: Promise<string> | undefined
  /** used outside the main process only, where no token is shared */
  private ownToken = ''

  constructor(readonly config: ApiConfig = SHARED_API_CONFIG) {}

  request(endpoint: string, options: RequestInit = {}, retryCount = 0): Promise<unknown> {
    return this.call(endpoint, options, readAnswer, retryCount)
  }

  private async call<Answer>(
    endpoint: string,
    options: RequestInit,
    read: (reply: CloudReply) => Answer,
    retryCount = 0,
  ): Promise<Answer> {
    if (this.isRateLimited()) throw new Error('Rate limit exceeded. Please try again later.')
    const token = this.tokenFor(endpoint, options)
    try {
      return read(await this.attempt(endpoint, options, token))
    } catch (error) {
      const isRefused = error instanceof StatusError && error.status === 401
      if (!isRefused && isTimeout(error)) throw new Error(TIMEOUT_TEXT)
      const isLogin = endpoint === this.config.AUTH.LOGIN_ENDPOINT
      if (isLogin || retryCount >= this.config.MAX_RETRIES || options.signal?.aborted) throw error
      if (!isRefused) await this.delay(2 ** retryCount * 1000)
      else if (!(await this.hasOtherToken(token))) throw error
    }
    return this.call(endpoint, options, read, retryCount + 1)
  }

  /** A login goes without a token, and a caller's own header stands. */
  private tokenFor(endpoint: string, { headers }: RequestInit) {
    const { LOGIN_ENDPOINT, TOKEN_HEADER } = this.config.AUTH
    const isOwn = endpoint === LOGIN_ENDPOINT || new Headers(headers).has(TOKEN_HEADER)
    return isOwn ? undefined : this.getToken()
  }

  private async attempt(endpoint: string, options: RequestInit, token?: string) {
    const { AUTH, BASE_URL, HEADERS, TIMEOUT } = this.config
    const headers = new Headers(options.headers ?? HEADERS)
    if (token) headers.set(AUTH.TOKEN_HEADER, AUTH.TOKEN_PREFIX + token)
    this.recordRequest()
    const result = await exchange(BASE_URL + endpoint, { ...options, headers, timeout: TIMEOUT })
    if (!result.success) throw new TransferError(result)
    this.checkResponseStatus(result.reply, token)
    return result.reply
  }

  /** Fails unless the status tells of success. A token that the cloud refused is held no longer. */
  checkResponseStatus(reply: CloudReply, sentToken?: string): void {
    if (reply.status >= 200 && reply.status < 300) return
    // A late refusal must not cost the token that has come meanwhile.
    if (reply.status === 401 && this.getToken() === sentToken) this.setToken()
    throw new StatusError(reply)
  }

  /** Whether a call can go on with another token than the refused one, which it asks for if need be. */
  private async hasOtherToken(refused: string | undefined): Promise<boolean> {
    const held = this.getToken()
    if (held && held !== refused) return true
    return this.refreshToken().then(Boolean, () => false)
  }

  /** Gives an envelope of the API, or fails. */
  post<Data>(endpoint: string, data?: unknown): Promise<ApiEnvelope<Data>> {
    return this.call(endpoint, this.jsonOptions(data), readEnvelope<Data>)
  }

  get<Data>(endpoint: string, params: Members = {}): Promise<ApiEnvelope<Data>> {
    return this.post(endpoint, Object.keys(params).length ? params : undefined)
  }

  put<Data>(endpoint: string, data?: Members): Promise<ApiEnvelope<Data>> {
    return this.post(endpoint, { ...data, _method: 'PUT' })
  }

  delete<Data>(endpoint: string): Promise<ApiEnvelope<Data>> {
    return this.post(endpoint, { _method: 'DELETE' })
  }

  /** Nobody calls it yet. */
  upload(endpoint: string, formData: FormData): Promise<unknown> {
    // Without a type of ours the transport names the multipart type with its boundary.
    const { Accept } = this.config.HEADERS
    return this.request(endpoint, { headers: { Accept }, body: formData })
  }

  private jsonOptions(data: unknown): RequestInit {
    return { headers: this.config.HEADERS, body: JSON.stringify(data) }
  }

  getToken(): string | undefined {
    return (this.isMainProcess ? readSharedToken() : this.ownToken) || undefined
  }

  /** Holds a token; without one the held token is cleared. */
  setToken(token?: string | null): void {
    if (this.isMainProcess) writeSharedToken(token || '')
    else this.ownToken = token || ''
  }

  /** Nobody calls it yet. */
  isAuthenticated(): boolean {
    return this.getToken() !== undefined
  }

  getSharedTokenFilePath(): string | undefined {
    return getSharedTokenFilePath()
  }

  getAuthHeaders(): Record<string, string> {
    const { AUTH, HEADERS } = this.config
    const token = this.getToken()
    return token ? { ...HEADERS, [AUTH.TOKEN_HEADER]: AUTH.TOKEN_PREFIX + token } : { ...HEADERS }
  }

  /** Asks for a new token; requests that need one at the same time share the answer. */
  refreshToken(device: DeviceDetails = {}): Promise<string> {
    this.tokenRefreshPromise ??= this.fetchNewToken(device).finally(() => {
      this.tokenRefreshPromise = undefined
    })
    return this.tokenRefreshPromise
  }

  private async fetchNewToken(device: DeviceDetails) {
    const { device_unique_id = '', computer_name = '', os_type = '' } = device
    const result = await exchange(this.config.BASE_URL + this.config.AUTH.REFRESH_ENDPOINT, {
      headers: this.getAuthHeaders(),
      body: JSON.stringify({ device_unique_id, computer_name, os_type }),
      timeout: this.config.TIMEOUT,
    })
    if (!result.success) throw new Error(result.error)
    const token = findToken(parseEnvelope(result.reply.text))
    if (!token) throw new Error('Token refresh failed')
    this.setToken(token)
    return token
  }

  async login(credentials: Members): Promise<Members> {
    try {
      const answer = await this.request(
        this.config.AUTH.LOGIN_ENDPOINT,
        this.jsonOptions(credentials),
      )
      const { token, result } = readLogin(answer)
      if (token) this.setToken(token)
      return result
    } catch (error) {
      console.error('[ApiClient] Login failed:', error)
      throw error
    }
  }

  logout(): Promise<void> {
    return this.logoutAtEndpoint(this.config.AUTH.LOGOUT_ENDPOINT)
  }

  async logoutAtEndpoint(endpoint: string): Promise<void> {
    try {
      await this.request(endpoint)
    } catch (error) {
      console.warn('[ApiClient] The cloud did not take the logout:', error)
    }
    this.setToken()
  }

  isRateLimited(): boolean {
    const { MAX_REQUESTS, TIME_WINDOW } = this.config.RATE_LIMIT
    const now = performance.now()
    this.requestTimes = this.requestTimes.filter((time) => now - time < TIME_WINDOW)
    return this.requestTimes.length >= MAX_REQUESTS
  }

  recordRequest(): void {
    this.requestTimes.push(performance.now())
  }

  getStats() {
    const isRateLimited = this.isRateLimited()
    const totalRequestsInWindow = this.requestTimes.length
    const left = this.config.RATE_LIMIT.MAX_REQUESTS - totalRequestsInWindow
    return { totalRequestsInWindow, rateLimitRemaining: Math.max(0, left), isRateLimited }
  }

  delay(ms: number): Promise<void> {
    return new Promise((resolve) => setTimeout(resolve, ms))
  }
}

/** The cloud itself may tell of a time-out, in words. */
function isTimeout(error: unknown): boolean {
  if (error instanceof TransferError) return error.exchange.timedOut ?? false
  return (error as Error).message.includes('timeout')
}
