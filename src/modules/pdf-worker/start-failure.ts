import { getLocalLogger, LOG_ACTIONS } from '../base/local-logger'

/** Whoever forbids the program to start processes forbids it the next minute, too. */
export const FORK_COOLDOWN_MS = 600_000
const FORK_FAIL_ALERT_THRESHOLD = 3

/** What security software answers when it forbids a program to start another one. */
const FORBIDDEN = new Set(['EPERM', 'EACCES'])

/** Tells the operator's log and the console that the worker cannot be started. Never fails. */
export function tellStartFailure(stage: 'fork' | '进程创建', error: unknown, streak: number): void {
  const code = (error as { code?: string } | null)?.code || '未知'
  const hint = FORBIDDEN.has(code)
    ? '，疑似安全软件/EDR 拦截，请将「澜舟印坊」加入信任列表后重启客户端'
    : ''
  const failure = `worker ${stage}失败(code=${code})`
  console.error(
    streak < FORK_FAIL_ALERT_THRESHOLD
      ? `[pdf-worker-host] ${failure}${hint}`
      : `[pdf-worker-host] 告警：worker ${stage}连续 ${streak} 次失败(code=${code})，已进入 ${FORK_COOLDOWN_MS / 60_000} 分钟熔断冷却，期间打印任务回退主进程预检${hint}`,
  )
  try {
    const message = `${failure}，进入熔断冷却${hint}`
    const entry = { stage, code, streak, cooldown_ms: FORK_COOLDOWN_MS, message }
    getLocalLogger().error(LOG_ACTIONS.WORKER_FORK_FAILED, entry)
  } catch {
    // The console has it.
  }
}
