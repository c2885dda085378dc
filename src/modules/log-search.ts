import fs from 'node:fs'
import path from 'node:path'
import type { LogEntry, LogQuery, LogQueryResult } from '../shared/records/operation-log'
import { localTimestamp } from './log-time'

const MOST_DAYS = 31

/** One page of the entries that match, newest first. */
export async function searchLog(logsFolder: string, query: LogQuery): Promise<LogQueryResult> {
  const { page = 1, pageSize = 20, level } = query
  const keyword = String(query.keyword ?? '').toLowerCase()
  const matches: { entry: LogEntry; time: number }[] = []
  for (const day of daysOf(query)) {
    for (const line of await readLines(path.join(logsFolder, `${day}.log`))) {
      const entry = matchLine(line, keyword, level)
      if (entry) matches.push({ entry, time: Date.parse(entry.ts) || 0 })
    }
  }
  matches.sort((a, b) => b.time - a.time)
  const items = matches.slice((page - 1) * pageSize, page * pageSize).map(({ entry }) => entry)
  return { total: matches.length, page, pageSize, items }
}

function matchLine(line: string, keyword: string, level?: string): LogEntry | undefined {
  if (!line.trim()) return undefined
  if (keyword && !line.toLowerCase().includes(keyword)) return undefined
  try {
    const entry = JSON.parse(line) as LogEntry | null
    return entry && (!level || entry.level === level) ? entry : undefined
  } catch {
    return undefined
  }
}

async function readLines(file: string): Promise<string[]> {
  try {
    return (await fs.promises.readFile(file, 'utf8')).split('\n')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
      console.error('[LocalLogger] A day file cannot be read:', error)
    return []
  }
}

/** The names of the local days to search, oldest first; at most the last 31 of the range. */
function daysOf({ startDate, endDate }: LogQuery): string[] {
  const now = new Date()
  const end = localDay(endDate) ?? now
  const start = localDay(startDate) ?? new Date(now.getTime() - 7 * 24 * 60 * 60 * 1000)
  const first = dayName(start)
  const days: string[] = []
  // At noon, so that a change to summer time neither skips nor repeats a day.
  const day = new Date(end.getFullYear(), end.getMonth(), end.getDate(), 12)
  while (days.length < MOST_DAYS && dayName(day) >= first) {
    days.unshift(dayName(day))
    day.setDate(day.getDate() - 1)
  }
  return days
}

/** A date text `YYYY-MM-DD` stands for that local day, anything else for the day it falls in. */
function localDay(date: LogQuery['startDate']): Date | undefined {
  if (!date) return undefined
  const isDayName = typeof date === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(date)
  // Without a time of day the text would mean midnight in Greenwich.
  const day = new Date(isDayName ? `${date}T12:00` : date)
  return Number.isNaN(day.getTime()) ? undefined : day
}

const dayName = (date: Date) => localTimestamp(date).slice(0, 10)
