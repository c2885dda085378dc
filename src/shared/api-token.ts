import fs from 'node:fs'
import path from 'node:path'
import { tryToReadJson } from './state-file'

/** Tells a protected token from the plain one that earlier versions stored. */
const TAG = 'dpapi:'

let sharedToken = ''

/** Only there do several clients share one token, kept over restarts. */
export function isMainProcess(): boolean {
  return process.type === 'browser'
}

/** Loaded on demand, since the cloud client also works without the desktop platform. */
const desktop = () => require('electron') as typeof import('electron')

export function getSharedTokenFilePath(): string | undefined {
  return isMainProcess() ? path.join(desktop().app.getPath('userData'), '.api_token') : undefined
}

export function readSharedToken(): string {
  const file = getSharedTokenFilePath()
  if (sharedToken || !file || !fs.existsSync(file)) return sharedToken
  try {
    const reading = tryToReadJson(file)
    if (reading.state === 'damaged') console.warn('[ApiClient]', reading.damage)
    const content = reading.state === 'read' ? reading.value : undefined
    const stored: unknown =
      typeof content === 'string' ? content : (content as { token?: unknown } | null)?.token
    if (typeof stored !== 'string') return ''
    if (stored.startsWith(TAG)) sharedToken = unprotect(stored)
    else writeSharedToken(stored)
  } catch (error) {
    console.warn('[ApiClient] The stored token is of no use:', (error as Error).name)
  }
  return sharedToken
}

export function writeSharedToken(token: string): void {
  sharedToken = token
  const file = getSharedTokenFilePath()
  if (!file) return
  try {
    if (!token || !desktop().safeStorage.isEncryptionAvailable()) fs.rmSync(file, { force: true })
    else {
      const content = { token: protect(token), savedAt: new Date().toISOString() }
      fs.writeFileSync(file, JSON.stringify(content))
    }
  } catch (error) {
    console.warn('[ApiClient] The token will not outlive this run:', error)
  }
}

const protect = (token: string) =>
  TAG + desktop().safeStorage.encryptString(token).toString('base64')

const unprotect = (stored: string) =>
  desktop().safeStorage.decryptString(Buffer.from(stored.slice(TAG.length), 'base64'))
