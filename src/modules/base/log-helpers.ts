import { inspect } from 'node:util'
import { getLocalLogger } from './local-logger'
import type { LogAction } from './log-actions'

type Level = 'info' | 'warn' | 'error'

/** Write one entry whose `message` joins the texts of all values. They never fail. */
export const logError = writer('error')
export const logWarn = writer('warn')
export const logInfo = writer('info')

function writer(level: Level) {
  return (action: LogAction, ...values: unknown[]): void => {
    try {
      const message = values.map(stringifyArg).filter(Boolean).join(' ')
      getLocalLogger()[level](action, { message })
    } catch {
      // A fault of the log must not become a fault of the print.
    }
  }
}

export function stringifyArg(value: unknown): string {
  if (value === undefined || value === null) return ''
  if (value instanceof Error) return value.message || String(value)
  if (typeof value === 'string') return value
  try {
    return JSON.stringify(value) ?? plainForm(value)
  } catch {
    return plainForm(value)
  }
}

const plainForm = (value: unknown) => inspect(value, { depth: 1, breakLength: Infinity })
