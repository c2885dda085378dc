import fs from 'node:fs'
import path from 'node:path'

export type WriteLog = (entry: object) => void

/** One line of JSON an entry, written at once so that nothing is missing after a kill. */
export function writeLog(file?: string): WriteLog {
  if (!file) return () => {}
  fs.mkdirSync(path.dirname(file), { recursive: true })
  return (entry) => {
    const line = JSON.stringify({ at: new Date().toISOString(), ...entry })
    fs.appendFileSync(file, `${line}\n`)
  }
}
