/*
 * Imitates the platform's power monitor and its sleep blocker. The blocker keeps the ids in force
 * in one set, which start fills, stop empties and isStarted consults.
 */
import type * as Electron from 'electron'
import { fault } from './faults'
import { note } from './log'
import { loud, type Offers, PlatformObject } from './stand-in'

class PowerMonitor extends PlatformObject implements Offers<Electron.PowerMonitor> {
  onBatteryPower = false
}

/** Sends the system's "suspend" and "resume". */
export const powerMonitor = new PowerMonitor()

/**
 * Ids count up from 1 and are not reused, so stopping an id twice returns false the second time
 * and notes nothing.
 */
const started = new Set<number>()
let lastBlocker = 0

export const powerSaveBlocker = loud('powerSaveBlocker', {
  start(type: Parameters<Electron.PowerSaveBlocker['start']>[0]) {
    started.add(++lastBlocker)
    note('sleep-blocked', { id: lastBlocker, type })
    return lastBlocker
  },
  stop(id: number) {
    const stopped = started.delete(id)
    if (stopped) note('sleep-allowed', { id })
    return stopped
  },
  isStarted: (id: number) => started.has(id) && !fault('sleepBlockerLapsed'),
})
