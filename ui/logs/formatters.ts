import type { MessageKey } from '../../src/i18n/catalogue-keys'
import type { LogEntry } from '../../src/shared/records/operation-log'
import type { PushLogRow } from '../api/push-log'
import { localTime } from '../dates'
import { t } from '../i18n'
import { ACTION_LABEL_KEYS, LEVELS, MESSAGE_LABEL_KEYS, PUSH_TYPES } from './labels'

const NOTHING = '—'

/** A label by its code; a code that nobody knows is shown as it is. */
const labelled = (keys: Record<string, MessageKey>, code: string) => {
  const key = keys[code]
  return key ? t(key) : code
}
/** Some texts of the cloud end in a full stop, which a cell has no use for, and some are numbers. */
const trimmed = (text: string) =>
  String(text)
    .trim()
    .replace(/[.。]$/, '')

export const formatTs = (time: unknown): string => (time ? (localTime(time) ?? String(time)) : '')

/** The local log writes the shop's own time, in spite of the "Z" at its end. */
export const formatLocalTs = (time: string): string =>
  /^(\d{4}-\d\d-\d\d)T(\d\d:\d\d:\d\d)/.exec(time)?.slice(1).join(' ') ?? time

export const getLevelText = (level: string): string => {
  const known = LEVELS.find(({ value }) => value !== '' && value === level)
  return known ? t(known.label) : level
}

export const getActionText = (action: string): string => labelled(ACTION_LABEL_KEYS, action)

export const getMessageTypeText = (code = ''): string => trimmed(labelled(MESSAGE_LABEL_KEYS, code))

export const getPushTypeText = (type: unknown): string => {
  const known = PUSH_TYPES.find(({ value }) => value === Number(type))
  return trimmed(t(known?.label ?? 'logs.pushTypes.unknown'))
}
export const getPushTypeClass = (type: unknown): 'success' | 'failure' =>
  [1, 3].includes(Number(type)) ? 'success' : 'failure'

export const getResultText = (result: unknown): string => {
  if (Number(result) === 1) return t('logs.resultOk')
  return t(Number(result) === 2 ? 'logs.resultFail' : 'logs.resultUnknown')
}
export const statusClass = (result: unknown): 'success' | 'failure' | 'neutral' => {
  if (Number(result) === 1) return 'success'
  return Number(result) === 2 ? 'failure' : 'neutral'
}

type Detailed = Pick<LogEntry, 'detail' | 'message' | 'printer'>

export const getDetailText = ({ detail, message }: Detailed): string =>
  String(detail || message || '').trim()

export function formatDetail(entry: Detailed): string {
  const { printer = '' } = entry
  const detail = getDetailText(entry)
  if (!detail) return printer
  if (!printer || printer === NOTHING) return detail
  return `${t('logs.printerLabel')}${printer} ${NOTHING} ${detail}`
}

export const formatTransferInfo = (value: unknown): string => String(value || NOTHING)

/** The first of several names under which the cloud may send a field. */
export const firstOf = (row: PushLogRow, ...names: string[]): unknown =>
  names.map((name) => row[name]).find(Boolean)
