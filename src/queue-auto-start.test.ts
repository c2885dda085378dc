/*
 * Plays scripted cloud answers against checkQueueAutoStartCondition and checks its verdict, the
 * number of attempts and the time spent waiting between them. A single post mock stands in for the
 * API client, and cloudAnswers tells it what each address replies. The clock is fake, so the
 * pauses between attempts pass at once and can still be measured exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { checkQueueAutoStartCondition } from './queue-auto-start'

/**
 * Hoisted because vi.mock runs before the imports. Each attempt constructs a new ApiClient, and
 * this shared function sees the calls of them all.
 */
const post = vi.hoisted(() => vi.fn())
vi.mock('./shared/api-client', () => ({
  ApiClient: class {
    post = post
  },
}))

const CONFIG = '/print/file-config/get-config'
const DOCUMENTS = '/print/printer/init-mobile-printer-list'
const PHOTOS = '/print/photo-print/init-photo-printer-list'

/**
 * The numbers and the zero tenant matter: the ids go out as texts, and 0 becomes an empty one.
 */
const bound = { data: { store_id: 7, terminal_id: 12, tenant_id: 0 } }
const active = { data: [{ is_active: false }, { is_active: true }] }
const idle = { data: [{ is_active: 0 }] }
const down = new Error('no answer')

beforeEach(() => {
  vi.useFakeTimers()
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  post.mockReset()
})

/** Each address gives its answers in turn, the last one again and again. */
function cloudAnswers(answers: Record<string, unknown[]>) {
  // An address without a script fails like an unreachable cloud. The queue shrinks until one
  // answer is left, so [down, active] fails once and then succeeds for good.
  post.mockImplementation(async (path: string) => {
    const [answer, ...later] = answers[path] ?? [down]
    if (later.length) answers[path] = later
    if (answer instanceof Error) throw answer
    return answer
  })
}

// Three failures wait 2000 + 5000 = 7000 ms, since nothing is waited for after the last. A failed
// photo list counts only when no document printer is active.
test.each`
  case                                        | config                 | documents   | photos                   | mayPrint | attempts | waited
  ${'the device belongs to no store'}         | ${[{ data: {} }]}      | ${[active]} | ${[active]}              | ${false} | ${1}     | ${0}
  ${'the cloud knows nothing of the device'}  | ${[{}]}                | ${[active]} | ${[active]}              | ${false} | ${1}     | ${0}
  ${'a document printer is active'}           | ${[bound]}             | ${[active]} | ${[down]}                | ${true}  | ${1}     | ${0}
  ${'only a photo printer is active'}         | ${[bound]}             | ${[idle]}   | ${[active]}              | ${true}  | ${1}     | ${0}
  ${'the list of photo printers comes later'} | ${[bound]}             | ${[{}]}     | ${[down, active]}        | ${true}  | ${2}     | ${2000}
  ${'the photo printers never come'}          | ${[bound]}             | ${[idle]}   | ${[down]}                | ${false} | ${3}     | ${7000}
  ${'the cloud answers the third time'}       | ${[down, down, bound]} | ${[active]} | ${[idle]}                | ${true}  | ${3}     | ${7000}
  ${'the cloud never answers'}                | ${[down]}              | ${[active]} | ${[active]}              | ${false} | ${3}     | ${7000}
  ${'the document printers never come'}       | ${[bound]}             | ${[down]}   | ${[active]}              | ${false} | ${3}     | ${7000}
  ${'a damaged list, then a sound one'}       | ${[bound]}             | ${[active]} | ${[{ data: 'x' }, idle]} | ${true}  | ${2}     | ${2000}
`('$case', async ({ config, documents, photos, mayPrint, attempts, waited }) => {
  cloudAnswers({ [CONFIG]: config, [DOCUMENTS]: documents, [PHOTOS]: photos })
  const start = Date.now()
  const answer = checkQueueAutoStartCondition('device')
  // The answer must not be awaited before this: the retry pauses end only when the fake clock is
  // moved.
  await vi.runAllTimersAsync()
  expect(await answer).toBe(mayPrint)
  // An attempt begins with one request for the configuration, so these calls count the attempts.
  expect(post.mock.calls.filter(([path]) => path === CONFIG)).toHaveLength(attempts)
  expect(Date.now() - start).toBe(waited)
})

test('names the device, and asks for the printers with texts', async () => {
  cloudAnswers({ [CONFIG]: [bound], [DOCUMENTS]: [active], [PHOTOS]: [active] })
  await checkQueueAutoStartCondition('')
  const ids = { terminal_id: '12', store_id: '7', tenant_id: '' }
  expect(post.mock.calls).toEqual([
    [CONFIG, { device_unique_id: null }],
    [DOCUMENTS, ids],
    [PHOTOS, ids],
  ])
})
