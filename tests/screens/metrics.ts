import type { Page } from 'playwright-core'

/** What the browser counts of a page, as `Nodes`, `JSEventListeners`, or `ThreadTime` in seconds. */
export async function openMetrics(page: Page) {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  return {
    async read(): Promise<Record<string, number>> {
      const { metrics } = await session.send('Performance.getMetrics')
      return Object.fromEntries(metrics.map(({ name, value }) => [name, value]))
    },
    collectGarbage: () => session.send('HeapProfiler.collectGarbage'),
  }
}
