import { failureText } from './api-answer'

type Members = Record<string, unknown>

interface Login {
  /** what the caller is told */
  result: Members
  /** absent while the device still has to be registered to its store */
  token?: string
}

/** Reads the answer of a login; fails when it holds neither a token nor a call to register. */
export function readLogin(answer: unknown): Login {
  const reply = membersOf(answer)
  const data = membersOf(reply.data)
  if (data.need_register_device) {
    const { store_id, store_name = '', username = '' } = data
    return { result: { need_register_device: true, store_id, store_name, username } }
  }
  const token = findToken(answer)
  if (!token) throw new Error(describeMissingToken(answer))
  const user = reply.user || data.user || null
  const avatar = reply.avatar || data.avatar || membersOf(reply.user).avatar || null
  return { token, result: { token, access_token: token, user, avatar, ...reply } }
}

/** The API names a token in four ways. */
export function findToken(answer: unknown): string | undefined {
  const reply = membersOf(answer)
  const data = membersOf(reply.data)
  const places = [reply.access_token, reply.token, data.access_token, data.token]
  return places.find((token): token is string => typeof token === 'string' && token !== '')
}

function describeMissingToken(answer: unknown): string {
  const text = failureText(answer, ['error', 'msg', 'message'])
  if (text === '登录成功') return '登录失败：服务器响应格式错误，未返回有效令牌'
  return text ?? '登录失败：服务器未返回有效令牌'
}

const membersOf = (value: unknown): Members =>
  typeof value === 'object' && value !== null ? (value as Members) : {}
