import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { getLocalLogger } from '../base/local-logger'
import { silence } from '../test-tools/silence'
import { PdfWorkerHost } from './host'
import { startWorker } from './start-worker'

vi.mock('./start-worker')

/** A worker that answers what a test makes it answer. */
class Child extends EventEmitter {
  connected = true
  exitCode = null
  readonly sent: { id: number; type: string }[] = []
  send(message: { id: number; type: string }, callback: (error: Error | null) => void) {
    this.sent.push(message)
    if (!this.connected) callback(new Error('channel closed'))
  }
  kill = vi.fn()
}

let children: Child[]
let host: PdfWorkerHost
beforeEach(() => {
  vi.useFakeTimers()
  vi.setSystemTime('2026-01-05T10:00:00')
  silence()
  children = []
  host = new PdfWorkerHost()
  vi.mocked(startWorker).mockImplementation(() => {
    const child = new Child()
    children.push(child)
    return child as unknown as ChildProcess
  })
})
afterEach(() => {
  host.dispose()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** The end of a request, however it ends. */
const end = (request: Promise<unknown>) => request.catch((error: Error) => error.message)
const validate = (file: string) => end(host.validatePdf(file))

test('requests go out at once, and each gets its own answer', async () => {
  const requests = [
    host.processPdf('in', 'out', '1-2', '2-1', 'A4', 3),
    host.mergePdfs([{ filePath: 'a', copies: 2 }], 'out'),
    host.convertImageToPdf('photo', { order_item_id: 7 }, 'temp'),
    host.validatePdf('file'),
    host.validatePdf('other'),
  ].map(end)
  const [child] = children
  expect(child?.sent).toEqual([
    {
      ...{ id: 1, type: 'process', inputPath: 'in', outputPath: 'out', pageRange: '1-2' },
      ...{ shrink: '2-1', paperSize: 'A4', copies: 3 },
    },
    { id: 2, type: 'merge', files: [{ filePath: 'a', copies: 2 }], outputPath: 'out' },
    {
      id: 3,
      type: 'convertImage',
      imagePath: 'photo',
      orderItem: { order_item_id: 7 },
      tempDir: 'temp',
    },
    { id: 4, type: 'validate', filePath: 'file' },
    { id: 5, type: 'validate', filePath: 'other' },
  ])
  const result = { ok: true, pageCount: 9 }
  const replies = [
    null,
    { ok: true },
    { id: '1', ok: true, pageCount: 5 },
    { id: 4, ok: true, result },
    { id: 3, ok: true, result: 'photo.pdf' },
    { id: 2, ok: true },
    { id: 1, ok: true, pageCount: null },
    { id: 1, ok: true, pageCount: 8 },
    { id: 5, ok: false },
  ]
  for (const reply of replies) child?.emit('message', reply)
  const answers = [null, undefined, 'photo.pdf', result, 'pdf worker 处理失败']
  expect(await Promise.all(requests)).toEqual(answers)
})

describe('a worker that is lost takes its requests with it, and no later one:', () => {
  const losses: [how: string, lose: (child?: Child) => void, ends: string[]][] = [
    ['it exits', (child) => child?.emit('exit', 3), ['退出（code=3）', '退出（code=3）']],
    [
      'it is deaf',
      (child) => {
        if (child) child.connected = false
      },
      ['退出（code=null）', '退出（code=null）'],
    ],
    ['it is too slow', () => vi.advanceTimersByTime(10_000), ['处理超时', '退出（code=null）']],
  ]
  test.each(losses)('%s', async (_, lose, ends) => {
    const first = validate('first')
    vi.advanceTimersByTime(50_000)
    const second = validate('second')
    lose(children[0])
    const third = validate('third')
    expect(await Promise.all([first, second])).toEqual(ends.map((text) => `pdf worker ${text}`))

    const [lost, next] = children
    expect(lost?.kill).toHaveBeenCalled()
    // What is still heard of the lost one harms nobody.
    lost?.emit('exit', null)
    lost?.emit('error', new Error('too late'))
    next?.emit('message', { id: 3, ok: true, result: 'fine' })
    expect(await third).toBe('fine')
    expect(children).toHaveLength(2)
  })
})

describe('a start that fails', () => {
  const refuse = (code?: string) => {
    throw Object.assign(new Error('refused'), { code })
  }
  const unavailable = 'pdf worker 暂不可用(创建失败熔断中)'

  test('is not tried again for ten minutes', async () => {
    vi.mocked(startWorker).mockImplementationOnce(() => refuse('EPERM'))
    expect(await validate('file')).toBe(unavailable)
    vi.advanceTimersByTime(599_999)
    expect([host.ensureStarted(), await validate('file')]).toEqual([false, unavailable])
    expect(children).toEqual([])
    vi.advanceTimersByTime(1)
    expect(host.ensureStarted()).toBe(true)
  })

  test('is told, the third time in a row as an alarm', () => {
    const shown = vi.spyOn(console, 'error')
    const logged = vi.spyOn(getLocalLogger(), 'error').mockReturnValue()
    const hint = '，疑似安全软件/EDR 拦截，请将「澜舟印坊」加入信任列表后重启客户端'
    for (const code of ['EACCES', undefined, 'EPERM']) {
      vi.mocked(startWorker).mockImplementationOnce(() => refuse(code))
      host.ensureStarted()
      vi.advanceTimersByTime(600_000)
    }
    host.ensureStarted()
    // The system can also refuse it later.
    children[0]?.emit('error', Object.assign(new Error('refused'), { code: 'EACCES' }))
    expect(host.ensureStarted()).toBe(false)

    expect(shown.mock.calls.flat()).toEqual([
      `[pdf-worker-host] worker fork失败(code=EACCES)${hint}`,
      '[pdf-worker-host] worker fork失败(code=未知)',
      `[pdf-worker-host] 告警：worker fork连续 3 次失败(code=EPERM)，已进入 10 分钟熔断冷却，期间打印任务回退主进程预检${hint}`,
      `[pdf-worker-host] worker 进程创建失败(code=EACCES)${hint}`,
    ])
    const entry = (stage: string, code: string, streak: number, advice = hint) => [
      'worker_fork_failed',
      {
        ...{ stage, code, streak, cooldown_ms: 600_000 },
        message: `worker ${stage}失败(code=${code})，进入熔断冷却${advice}`,
      },
    ]
    expect(logged.mock.calls).toEqual([
      entry('fork', 'EACCES', 1),
      entry('fork', '未知', 2, ''),
      entry('fork', 'EPERM', 3),
      entry('进程创建', 'EACCES', 1),
    ])
  })
})

test('at the end no request is left waiting, and no worker starts again', async () => {
  const waiting = validate('file')
  host.dispose()
  expect([await waiting, await validate('file'), host.ensureStarted()]).toEqual([
    'pdf worker 已销毁',
    'pdf worker 已销毁',
    false,
  ])
  expect(children.map(({ kill }) => kill.mock.calls.length)).toEqual([1])
})
