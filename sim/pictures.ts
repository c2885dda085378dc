import fs from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { followDesktopLog } from './desktop/log-follower'
import type { ShopPc } from './pc'

const EVERY_MS = 2000

/** Where there is no screen: a picture of each open window, box and menu, renewed all the time. */
export function keepPictures(pc: ShopPc, folder: string) {
  fs.rmSync(folder, { recursive: true, force: true })
  fs.mkdirSync(folder, { recursive: true })
  followDesktopLog(pc, ({ event, address }) => {
    if (event === 'browser') takePictures(String(address), folder).catch(() => {}) // it has ended
  })
}

async function takePictures(address: string, folder: string) {
  const { chromium } = await import('playwright-core')
  const browser = await chromium.connectOverCDP(address)
  while (browser.isConnected()) {
    const pages = browser.contexts().flatMap((context) => context.pages())
    await Promise.all(pages.map((page) => takePicture(page, folder)))
    await new Promise((resolve) => setTimeout(resolve, EVERY_MS))
  }
}

async function takePicture(page: Page, folder: string) {
  try {
    const name = (await page.title()).replace(/[/:]+/g, '-') || 'window'
    await page.screenshot({ path: path.join(folder, `${name}.png`), timeout: EVERY_MS })
  } catch {
    // the window closed meanwhile
  }
}
