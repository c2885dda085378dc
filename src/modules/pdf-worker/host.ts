import type { ChildProcess } from 'node:child_process'
import { OpenRequests } from '../base/open-requests'
import { PdfWork } from './pdf-work'
import type { PdfTasks, PdfTaskType, PdfWorkerReply } from './protocol'
import { FORK_COOLDOWN_MS, tellStartFailure } from './start-failure'
import { startWorker } from './start-worker'
import { type FailureCause, PdfWorkerFailure, readReply } from './worker-failure'

const TASK_TIMEOUT_MS = 60_000

/**
 * Hands PDF work to a process of its own, so that a stranger's file can hold up nothing here. Every
 * request ends within a minute. A worker that ends takes its requests with it; the next one gets another.
 */
export class PdfWorkerHost extends PdfWork {
  _child: ChildProcess | null = null
  _nextId = 1
  readonly _pending = new OpenRequests()
  _disposed = false
  _forkFailStreak = 0
  _forkCooldownUntil = 0

  /** False while no worker can be started; never fails. */
  ensureStarted(): boolean {
    return this._ensureStarted()
  }

  dispose(): void {
    this._disposed = true
    this._endWorker('pdf worker 已销毁', 'unavailable')
  }

  _ensureStarted(): boolean {
    if (this._disposed) return false
    // Its end may not have been told yet.
    if (this._child?.connected) return true
    if (this._child) this._onExit(this._child, this._child.exitCode)
    if (Date.now() < this._forkCooldownUntil) return false
    try {
      const child = startWorker()
      child.on('message', (reply) => this._onMessage(reply))
      child.once('exit', (code) => this._onExit(child, code))
      child.on('error', (error) => {
        if (child === this._child) this._registerForkFailure('进程创建', error)
        this._onExit(child, null)
      })
      this._child = child
      this._forkFailStreak = 0
      return true
    } catch (error) {
      this._registerForkFailure('fork', error)
      return false
    }
  }

  _registerForkFailure(stage: 'fork' | '进程创建', error: unknown): void {
    this._forkFailStreak++
    this._forkCooldownUntil = Date.now() + FORK_COOLDOWN_MS
    tellStartFailure(stage, error, this._forkFailStreak)
  }

  async _submit<Type extends PdfTaskType, Result>(
    type: Type,
    task: PdfTasks[Type],
  ): Promise<Result> {
    if (!this._ensureStarted()) {
      const reason = this._disposed ? '已销毁' : '暂不可用(创建失败熔断中)'
      throw new PdfWorkerFailure(`pdf worker ${reason}`, 'unavailable')
    }
    const id = this._nextId++
    const onTimeOut = () => this._onTimeOut(id, type)
    const answer = this._pending.open<Result>(id, TASK_TIMEOUT_MS, onTimeOut)
    const child = this._child
    child?.send({ id, type, ...task }, (error) => error && this._onExit(child, null))
    return answer
  }

  _onMessage(message: unknown): void {
    const reply = message as PdfWorkerReply | null
    // The answer to a request that was given up is not waited for any more.
    const request = reply && this._pending.take(reply.id)
    if (!request) return
    try {
      request.resolve(readReply(reply))
    } catch (error) {
      request.reject(error as Error)
    }
  }

  /** Also for a worker that is of no more use: nothing that it still does is heard. */
  _onExit(child: ChildProcess, code: number | null): void {
    if (child !== this._child) return
    console.warn(
      `[pdf-worker-host] worker 退出（code=${code}），在途任务 ${this._pending.size} 个将失败回退`,
    )
    this._endWorker(`pdf worker 退出（code=${code}）`)
  }

  private _onTimeOut(id: number, type: PdfTaskType) {
    const request = this._pending.take(id)
    console.warn(
      `[pdf-worker-host] 任务 ${id}（${type}）处理超时(${TASK_TIMEOUT_MS}ms)，重启 worker`,
    )
    request?.reject(new PdfWorkerFailure('pdf worker 处理超时', 'ended'))
    // Its exit may take a while, and must not cost those who ask meanwhile.
    if (this._child) this._onExit(this._child, null)
  }

  private _endWorker(reason: string, failedOver: FailureCause = 'ended') {
    const child = this._child
    this._child = null
    child?.kill('SIGKILL')
    this._pending.rejectAll(new PdfWorkerFailure(reason, failedOver))
  }
}

let host: PdfWorkerHost | undefined

export function getPdfWorkerHost(): PdfWorkerHost {
  host ??= new PdfWorkerHost()
  return host
}
