import { fillIn, type MessageParams, t } from '../../../shared/message-lookup'

/** What the breaker says when the catalogues have nothing for it. */
export const BREAKER_FALLBACK: Readonly<Record<string, string>> = {
  recoveredRetrying: '打印机已恢复，正在尝试重新打印',
  recovered: '打印机已恢复正常',
  paused: '打印机异常，已暂停打印任务',
  pausedCount: '打印机连续失败{count}次，已暂停打印任务',
}

/** A text of the breaker in the operator's language. */
export function bt(name: string, params: MessageParams = {}): string {
  return t(`main.breaker.${name}`, params) || fillIn(BREAKER_FALLBACK[name] ?? '', params)
}
