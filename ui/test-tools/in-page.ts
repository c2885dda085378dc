import { FakeMainProcess, type Instead } from './fake-main-process'

/** Runs in the browser before the page: the whole program but the page is made up. */
const main = new FakeMainProcess()
/** Toasts leave by themselves, on a slow machine before a test has looked. */
const toasts: string[] = []
Object.assign(window, { appBridge: main.bridge, fakeMain: main, toasts })

new MutationObserver((changes) => {
  for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
    const [, kind] = /el-message--(\w+)/.exec((node as Element).className ?? '') ?? []
    if (kind) toasts.push(kind)
  }
}).observe(document, { childList: true, subtree: true })

declare global {
  interface Window {
    readonly fakeMain: FakeMainProcess
    /** the kinds of all toasts so far, such as "success" */
    readonly toasts: string[]
    /** left by the test that opens the page */
    readonly fakeMainSetUp?: {
      config: Parameters<FakeMainProcess['bridge']['updateAppConfig']>[0]
      instead: Record<string, Instead>
    }
  }
}
