import { afterEach, expect, test, vi } from 'vitest'
import { checkInThread } from './check-in-thread'

vi.mock('./worker-program', async () => {
  const fs = await import('node:fs')
  const os = await import('node:os')
  const program = `${os.tmpdir()}/endless.cjs`
  fs.writeFileSync(program, 'for (;;);')
  return { WORKER_PROGRAM: program }
})

afterEach(() => {
  vi.useRealTimers()
})

test('a look that never ends is given up after a minute, and holds up nobody', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const result = checkInThread('file.pdf')
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1))
  vi.advanceTimersByTime(60_000)
  expect(await result).toEqual({
    ...{ ok: false, errorCode: 'file_corrupted' },
    error: 'PDF解析超时(60s)，文件可能损坏或过大',
  })
})
