import type { AppConfig } from '../../shared/records/app-config'
import { readJsonFile, tryToReadJson } from '../../shared/state-file'

export type StoredSettings = Partial<AppConfig> | 'missing' | 'damaged' | 'held'

/** What a settings file holds. It never quotes the file in a message, since that may hold a password. */
export function readSettings(file: string): StoredSettings {
  const reading = readJsonFile(file)
  return reading.state === 'locked' ? 'held' : settingsOf(reading, file)
}

/** The same without waiting for a program that holds the file. */
export function peekAtSettings(file: string): StoredSettings {
  try {
    return settingsOf(tryToReadJson(file), file)
  } catch {
    return 'held'
  }
}

function settingsOf(reading: ReturnType<typeof tryToReadJson>, file: string): StoredSettings {
  if (reading.state === 'missing') return 'missing'
  const value = reading.state === 'read' ? reading.value : undefined
  if (typeof value === 'object' && value && !Array.isArray(value)) {
    // Copied as an own member, "__proto__" of a crafted file would change the record's prototype.
    const { ['__proto__' as never]: _, ...settings } = value
    return settings
  }
  console.error('[Config]', reading.state === 'damaged' ? reading.damage : `no settings in ${file}`)
  return 'damaged'
}
