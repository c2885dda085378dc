import { randomInt, randomUUID } from 'node:crypto'
import { count, listOf, record, text } from './forms'
import { malformed, ok, type Reply, refused } from './replies'
import type { Shop } from './shop'

export interface Captcha {
  captcha_id: string
  /** nine different icons, row by row */
  grid: string[]
  /** three of them */
  target_icons: string[]
}

export interface SmsCode {
  phone: string
  code: string
  /** what it was asked for, such as "login" */
  scene: string
}

const icons = ['🍎', '🚗', '🎈', '🐱', '⚽', '🌙', '🔑', '🎁', '☂️', '🐟', '🏠', '✂️', '🎸', '🌵']
const KEPT = 20

export function makeCaptcha(shop: Shop): Captcha {
  const grid = shuffled(icons).slice(0, 9)
  const captcha = { captcha_id: randomUUID(), grid, target_icons: shuffled(grid).slice(0, 3) }
  shop.captchas = [...shop.captchas.slice(1 - KEPT), captcha]
  return captcha
}

/** Answers a request for a code: a phone, and the picks of a captcha, which serves one code only. */
export function sendCode(shop: Shop, body: Record<string, unknown>, scene: string): Reply {
  const wrong = record({ phone: text, captcha_id: text, selected_index: listOf(count) })(body)
  if (wrong) return malformed(wrong)
  const captcha = shop.captchas.find(({ captcha_id }) => captcha_id === body.captcha_id)
  if (!captcha) return refused('图形验证码已失效，请重新验证')
  const picked = (body.selected_index as number[]).map((cell) => captcha.grid[cell])
  if (picked.length !== 3 || !captcha.target_icons.every((icon) => picked.includes(icon))) {
    return refused('图形验证码错误，请重新验证')
  }
  shop.captchas = shop.captchas.filter((other) => other !== captcha)
  const sent = { phone: String(body.phone), code: String(randomInt(100_000, 1_000_000)), scene }
  shop.sms_codes = [...shop.sms_codes.slice(1 - KEPT), sent]
  return ok()
}

/**
 * The refusal of a code; nothing when it is the last one that the phone got. It stays good, so that
 * each later step may carry it again.
 */
export function codeRefusal(shop: Shop, phone: unknown, code: unknown): Reply | undefined {
  const sent = shop.sms_codes.filter((one) => one.phone === phone).map((one) => one.code)
  if (code && sent.at(-1) === code) return
  return refused(sent.includes(String(code)) ? '验证码已失效，请重新获取' : '验证码错误')
}

const shuffled = <T>(list: T[]): T[] => {
  const rest = [...list]
  return list.map(() => rest.splice(randomInt(rest.length), 1)[0] as T)
}
