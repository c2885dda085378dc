import { chromium } from 'playwright-core'
import { findChromium } from './find-chromium.cjs'
import { leanOptions } from './lean-browser'

/** A browser without a simulated PC around it. */
export const launchBrowser = (args: string[] = []) =>
  chromium.launch({
    executablePath: findChromium(),
    args: [
      ...leanOptions({
        // Of the lists that these replace, what a page can notice.
        without: ['HttpsUpgrades', 'PaintHolding', 'ThirdPartyStoragePartitioning'],
        also: ['CDPScreenshotNewSurface'],
      }),
      ...args,
    ],
  })
