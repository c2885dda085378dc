import fs from 'node:fs'
import path from 'node:path'
import { app, type BrowserWindow } from 'electron'
import { vi } from 'vitest'
import type { Cloud } from '../../../sim/cloud'
import { UpdateChecker, type UpdateCheckerOptions } from '.'

const userData = app.getPath('userData')
const files = ['update-mark', 'update-check-state', 'update-rollback', 'update-pending-report']

/** The updater's files, for tests. */
export const disk = {
  clear() {
    for (const name of files) fs.rmSync(path.join(userData, `${name}.json`), { force: true })
    fs.rmSync(path.join(userData, 'updateData'), { recursive: true, force: true })
  },
  has: (name: (typeof files)[number]) => fs.existsSync(path.join(userData, `${name}.json`)),
  write(name: (typeof files)[number], content: unknown) {
    const text = typeof content === 'string' ? content : JSON.stringify(content)
    fs.writeFileSync(path.join(userData, `${name}.json`), text)
  },
  /** Gives the path of a file in the download folder. */
  putInstaller(name: string, content = 'installer') {
    const file = path.join(userData, 'updateData', name)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, content)
    return file
  },
  installers: () => fs.readdirSync(path.join(userData, 'updateData')).sort(),
}

/** A checker of version 1.5.6 whose release platform is a simulated cloud, and what its page was sent. */
export function newChecker(cloud: Pick<Cloud, 'url'>, options: UpdateCheckerOptions = {}) {
  const sent: [event: string, payload: Record<string, unknown>][] = []
  const alive = { isDestroyed: () => false }
  const send = (...event: (typeof sent)[number]) => void sent.push(structuredClone(event))
  const checker = new UpdateChecker({
    platformUrl: cloud.url,
    currentVersion: '1.5.6',
    deviceId: 'd'.repeat(64),
    mainWindow: { ...alive, webContents: { ...alive, send } } as unknown as BrowserWindow,
    ...options,
  })
  const checks = vi.spyOn(checker, 'check')
  /** Completes when all checks have ended that began until now. */
  const checked = async () => {
    await Promise.all(checks.mock.results.map(({ value }) => value))
  }
  return { checker, sent, checked }
}
