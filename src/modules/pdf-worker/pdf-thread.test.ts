import { afterEach, expect, test, vi } from 'vitest'
import { PdfThread } from './pdf-thread'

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

test('work that never ends is given up after a minute, and holds up nobody', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const result = new PdfThread().validatePdf('file.pdf').catch((error) => error)
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1))
  vi.advanceTimersByTime(60_000)
  expect(await result).toMatchObject({
    failedOver: 'refused',
    message: 'PDF解析超时(60s)，文件可能损坏或过大',
  })
})
