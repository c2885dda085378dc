import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { writeStateFile } from '../modules/state-file'
import { readJsonObject } from './json-object'
import { runCommand } from './windows-command'

/** The four time-outs of the Windows power plan, by the names that `powercfg /change` knows. */
const CHANGE_NAMES = {
  standbyAc: 'standby-timeout-ac',
  standbyDc: 'standby-timeout-dc',
  hibernateAc: 'hibernate-timeout-ac',
  hibernateDc: 'hibernate-timeout-dc',
}
type Setting = keyof typeof CHANGE_NAMES
const SETTINGS = Object.keys(CHANGE_NAMES) as Setting[]

/** The time-outs found at the start, in seconds, 0 for never; null where none was read. */
const _originalPowerSettings: Record<Setting, number | null> = {
  standbyAc: null,
  standbyDc: null,
  hibernateAc: null,
  hibernateDc: null,
}

let isReleased = false
let switchingOff: Promise<unknown> | null = null

/** Holds the time-outs until they are given back: a run that crashes leaves sleeping off. */
const getKeptFile = () => path.join(app.getPath('userData'), 'power-settings.json')

const powercfg = (...args: string[]) => runCommand('powercfg', args, { timeLimit: 3000 })

/** Lets Windows never sleep and never hibernate. */
export async function preventSystemSleep() {
  if (process.platform !== 'win32') return
  isReleased = false
  const [standby, hibernate] = await Promise.all([
    queryPowerSetting('SUB_SLEEP', 'STANDBYIDLE'),
    queryPowerSetting('SUB_SLEEP', 'HIBERNATEIDLE'),
  ])
  if (isReleased) return
  await keepOriginals({
    standbyAc: standby.ac,
    standbyDc: standby.dc,
    hibernateAc: hibernate.ac,
    hibernateDc: hibernate.dc,
  })
  if (isReleased) return
  switchingOff = Promise.all(SETTINGS.map((setting) => change(setting, 0)))
  await switchingOff
}

/** Gives the time-outs back; one that was never read stays as it is. */
export async function restoreSystemSleep() {
  if (process.platform !== 'win32') return
  isReleased = true
  // A change to "never" that is still under way would undo what is given back here.
  await switchingOff
  const read = SETTINGS.filter((setting) => _originalPowerSettings[setting] !== null)
  const restored = await Promise.all(
    read.map((setting) => {
      const seconds = _originalPowerSettings[setting] ?? 0
      return change(setting, Math.ceil(seconds / 60))
    }),
  )
  if (read.length && restored.every(Boolean)) fs.rmSync(getKeptFile(), { force: true })
}

async function queryPowerSetting(subGroup: string, setting: string) {
  const result = await powercfg('/query', 'SCHEME_CURRENT', subGroup, setting)
  if (!result.success) console.warn('[PowerManager] not read:', result.error)
  const find = (label: RegExp) => {
    const digits = label.exec(result.stdout)?.[1]
    return digits === undefined ? null : Number.parseInt(digits, 16)
  }
  return {
    ac: find(/(?:当前交流电源设置索引:|Current AC Power Setting Index:)\s*0x([\da-f]+)/i),
    dc: find(/(?:当前直流电源设置索引:|Current DC Power Setting Index:)\s*0x([\da-f]+)/i),
  }
}

async function keepOriginals(found: typeof _originalPowerSettings) {
  const kept = readJsonObject(getKeptFile())
  for (const setting of SETTINGS) {
    const earlier = kept[setting]
    // A 0 is most likely our own, left by a run that did not come to give the time-out back.
    _originalPowerSettings[setting] =
      found[setting] || (typeof earlier === 'number' ? earlier : found[setting])
  }
  console.log('[PowerManager] time-outs found:', _originalPowerSettings)
  try {
    await writeStateFile(getKeptFile(), JSON.stringify(_originalPowerSettings))
  } catch (error) {
    console.warn('[PowerManager] time-outs not kept:', (error as Error).message)
  }
}

async function change(setting: Setting, minutes: number) {
  const result = await powercfg('/change', CHANGE_NAMES[setting], `${minutes}`)
  if (!result.success) console.warn('[PowerManager] not changed:', result.error)
  return result.success
}
