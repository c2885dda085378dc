import fs from 'node:fs'
import path from 'node:path'
import type { ShopPc } from '../pc'

export interface DesktopEvent {
  at: string
  event: string
  [detail: string]: unknown
}

/** Hands on each event of the desktop's log as it is written, beginning with the next one. */
export function followDesktopLog(pc: ShopPc, onEvent: (event: DesktopEvent) => void) {
  const file = path.join(pc.log, 'desktop.jsonl')
  let place = fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0
  const read = () => {
    const size = fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0
    if (size <= place) return
    const text = readPart(file, place, size).toString()
    // The last line may still be on its way.
    const whole = text.slice(0, text.lastIndexOf('\n') + 1)
    place += Buffer.byteLength(whole)
    for (const line of whole.split('\n')) if (line) onEvent(JSON.parse(line))
  }
  const watcher = fs.watch(pc.log, read)
  return {
    read,
    close: () => watcher.close(),
  }
}

function readPart(file: string, start: number, end: number) {
  const part = Buffer.alloc(end - start)
  const opened = fs.openSync(file, 'r')
  try {
    return part.subarray(0, fs.readSync(opened, part, 0, part.length, start))
  } finally {
    fs.closeSync(opened)
  }
}
