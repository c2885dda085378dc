import { describeFailedStatus, readAnswer, StatusError } from './api-answer'
import { type ApiConfig, SHARED_API_CONFIG } from './api-config'
import { findToken, readLogin } from './api-login'
import {
  getSharedTokenFilePath,
  isMainProcess,
  readSharedToken,
  writeSharedToken,
} from './api-token'

export { SHARED_API_CONFIG } from './api-config'

interface DeviceDetails {
  device_unique_id?: string
  computer_name?: string
  os_type?: string
}

type Members = Record<string, unknown>

/**
 * Calls the cloud's business API: every call is a POST, every answer is checked, failures are tried
 * again. Whatever fails in the end is thrown.
 */
export class ApiClient {
  readonly isMainProcess = isMainProcess()
  /** start times of the last minute's attempts */
  private requestTimes: number[] = []
  private tokenRefreshPromise: Promise<string> | undefined
  /** used outside the main process only, where no token is shared */
  private ownToken = ''

  constructor(readonly config: ApiConfig = SHARED_API_CONFIG) {}

  async request(endpoint: string, options: RequestInit = {}, retryCount = 0): Promise<unknown> {
    if (this.isRateLimited()) throw new Error('Rate limit exceeded. Please try again later.')
    try {
      return await this.attempt(endpoint, options)
    } catch (error) {
      if ((error as Error).message.includes('timeout')) throw new Error('请求超时，请稍后重试')
      const isLogin = endpoint === this.config.AUTH.LOGIN_ENDPOINT
      if (isLogin || retryCount >= this.config.MAX_RETRIES) throw error
      if (error instanceof StatusError && error.status === 401) {
        const refreshed = await this.refreshToken().catch(() => undefined)
        if (!refreshed) throw error
      } else {
        await this.delay(2 ** retryCount * 1000)
      }
    }
    return this.request(endpoint, options, retryCount + 1)
  }

  private async attempt(endpoint: string, options: RequestInit) {
    const { AUTH, BASE_URL, HEADERS, TIMEOUT } = this.config
    const headers = new Headers(options.headers ?? HEADERS)
    const token = endpoint === AUTH.LOGIN_ENDPOINT ? undefined : this.getToken()
    if (token && !headers.has(AUTH.TOKEN_HEADER))
      headers.set(AUTH.TOKEN_HEADER, AUTH.TOKEN_PREFIX + token)
    this.recordRequest()
    const patience = new AbortController()
    const timer = setTimeout(() => patience.abort(new Error('Request timeout')), TIMEOUT)
    const signals = options.signal ? [patience.signal, options.signal] : [patience.signal]
    const signal = AbortSignal.any(signals)
    const response = await fetch(BASE_URL + endpoint, {
      method: 'POST',
      ...options,
      headers,
      signal,
    }).finally(() => clearTimeout(timer))
    await this.checkResponseStatus(response)
    return readAnswer(response)
  }

  async checkResponseStatus(response: Response): Promise<void> {
    if (response.ok) return
    if (response.status === 401) this.setToken()
    throw new StatusError(await describeFailedStatus(response), response.status)
  }

  post(endpoint: string, data?: unknown): Promise<unknown> {
    return this.send(endpoint, data)
  }

  get(endpoint: string, params: Members = {}): Promise<unknown> {
    return this.send(endpoint, Object.keys(params).length ? params : undefined)
  }

  put(endpoint: string, data?: Members): Promise<unknown> {
    return this.send(endpoint, { ...data, _method: 'PUT' })
  }

  delete(endpoint: string): Promise<unknown> {
    return this.send(endpoint, { _method: 'DELETE' })
  }

  upload(endpoint: string, formData: FormData): Promise<unknown> {
    // Without a type of ours the transport names the multipart type with its boundary.
    const { Accept } = this.config.HEADERS
    return this.request(endpoint, { headers: { Accept }, body: formData })
  }

  private send(endpoint: string, data: unknown) {
    const body = data === undefined ? undefined : JSON.stringify(data)
    return this.request(endpoint, { headers: this.config.HEADERS, body })
  }

  getToken(): string | undefined {
    return (this.isMainProcess ? readSharedToken() : this.ownToken) || undefined
  }

  /** Holds a token; without one the held token is cleared. */
  setToken(token?: string | null): void {
    if (this.isMainProcess) writeSharedToken(token || '')
    else this.ownToken = token || ''
  }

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
    const response = await fetch(this.config.BASE_URL + this.config.AUTH.REFRESH_ENDPOINT, {
      method: 'POST',
      headers: this.getAuthHeaders(),
      body: JSON.stringify({ device_unique_id, computer_name, os_type }),
    })
    const token = findToken(await response.json())
    if (!token) throw new Error('Token refresh failed')
    this.setToken(token)
    return token
  }

  async login(credentials: Members): Promise<Members> {
    try {
      const answer = await this.send(this.config.AUTH.LOGIN_ENDPOINT, credentials)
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
    const now = Date.now()
    this.requestTimes = this.requestTimes.filter((time) => now - time < TIME_WINDOW)
    return this.requestTimes.length >= MAX_REQUESTS
  }

  recordRequest(): void {
    this.requestTimes.push(Date.now())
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
