import fs from 'node:fs'
import path from 'node:path'
import { thisPc } from '../pc'
import { runsOnThisPc } from '../windows/processes.cjs'
import { fault } from './faults'

const folder = () => path.join(thisPc().root, 'desktop/instance')
const ownerFile = () => path.join(folder(), 'owner')

export function holdsInstanceLock(): boolean {
  return instanceOwner() === process.pid
}

/** The process that holds the lock, as long as it lives. */
export function instanceOwner(): number | undefined {
  try {
    const pid = Number(fs.readFileSync(ownerFile(), 'utf8'))
    return runsOnThisPc(pid) ? pid : undefined
  } catch {
    return undefined
  }
}

/**
 * Takes the lock, or leaves this start's arguments to the program that holds it. Both happen before
 * the call returns, since a refused program ends at once.
 */
export function takeInstanceLock(onSecondStart: (args: string[], folder: string) => void): boolean {
  if (holdsInstanceLock()) return true
  if (fault('lockRefused')) return false
  fs.mkdirSync(folder(), { recursive: true })
  if (instanceOwner()) {
    const start = JSON.stringify({ args: process.argv, folder: process.cwd() })
    fs.writeFileSync(path.join(folder(), `${process.pid}.tmp`), start)
    fs.renameSync(
      path.join(folder(), `${process.pid}.tmp`),
      path.join(folder(), `${process.pid}.start`),
    )
    return false
  }
  fs.writeFileSync(ownerFile(), String(process.pid))
  // Before it leaves the list of processes: whoever waits for its end then starts the program again.
  process.prependListener('exit', releaseInstanceLock)
  fs.watch(folder(), (_change, name) => {
    const file = path.join(folder(), name ?? '')
    if (!name?.endsWith('.start') || !fs.existsSync(file)) return
    const start = JSON.parse(fs.readFileSync(file, 'utf8'))
    fs.rmSync(file)
    onSecondStart(start.args, start.folder)
  }).unref()
  return true
}

export function releaseInstanceLock() {
  if (holdsInstanceLock()) fs.rmSync(ownerFile())
}
