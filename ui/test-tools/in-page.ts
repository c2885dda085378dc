import { FakeMainProcess, type Instead } from './fake-main-process'

/** Runs in the browser before the page: the whole program but the page is made up. */
const main = new FakeMainProcess()
Object.assign(window, { appBridge: main.bridge, fakeMain: main })

declare global {
  interface Window {
    readonly fakeMain: FakeMainProcess
    /** left by the test that opens the page */
    readonly fakeMainSetUp?: {
      config: Parameters<FakeMainProcess['bridge']['updateAppConfig']>[0]
      instead: Record<string, Instead>
    }
  }
}
