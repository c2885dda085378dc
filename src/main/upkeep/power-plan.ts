import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { runCommand } from '../../modules/base/windows-command'
import { writeStateFile } from '../../shared/state-file'
import { readJsonObject } from '../json-object'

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

/** Lets Windows never sleep and never hibernate, as far as it can be given back. */
export async function preventSystemSleep() {
  if (process.platform !== 'win32') return
  isReleased = false
  const [standby, hibernate] = await Promise.all([
    queryPowerSetting('SUB_SLEEP', 'STANDBYIDLE'),
    queryPowerSetting('SUB_SLEEP', 'HIBERNATEIDLE'),
  ])
  if (isReleased) return
  const found = {
    standbyAc: standby.ac,
    standbyDc: standby.dc,
    hibernateAc: hibernate.ac,
    hibernateDc: hibernate.dc,
  }
  await keepOriginals(found)
  if (isReleased) return
  const read = SETTINGS.filter((setting) => found[setting] !== null)
  switchingOff = Promise.all(read.map((setting) => change(setting, 0)))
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
  const ask = () => powercfg('/query', 'SCHEME_CURRENT', subGroup, setting)
  let result = await ask()
  // A PC that has just started may take longer than the limit.
  if (!result.success && !isReleased) result = await ask()
  if (!result.success) {
    console.warn('[PowerManager] not read:', result.error)
    return { ac: null, dc: null }
  }
  // Whatever the language: the answer ends with the value on mains and the one on battery.
  const values = result.stdout.match(/\b0x[\da-f]+/gi) ?? []
  const [ac = null, dc = null] = values.length < 2 ? [] : values.slice(-2).map(Number)
  return { ac, dc }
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
