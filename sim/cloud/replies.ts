export interface Reply {
  status: number
  type: string
  body: string | Uint8Array
  headers?: Record<string, string>
  /** what was wrong with the call, for the one who wrote the caller */
  note?: string
}

export const reply = (status: number, type: string, body: Reply['body']): Reply => ({
  status,
  type,
  body,
})

export const json = (status: number, value: unknown) =>
  reply(status, 'application/json; charset=utf-8', JSON.stringify(value))

/** The business API's envelope around a result. */
export const ok = (data: unknown = null) =>
  json(200, { success: true, code: 200, message: '操作成功', data })

/** A refusal of the business API; it travels with status 200 unless another is given. */
export const refused = (
  message: string,
  {
    status = 200,
    code = 400,
    data = null,
  }: { status?: number; code?: number; data?: unknown } = {},
) => json(status, { success: false, code, message, data })

/** For a call that no sound caller makes. */
export const malformed = (note: string): Reply => ({
  ...refused(`参数错误: ${note}`, { status: 400 }),
  note,
})

export const html = (body: string) => reply(200, 'text/html; charset=utf-8', body)

export const loggedOut = () => refused('登录已过期，请重新登录', { status: 401, code: 401 })
