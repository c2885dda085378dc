import path from 'node:path'
import type { LogEntry, LogQuery, LogQueryResult } from '../../shared/records/operation-log'
import { readLineBatches } from './log-lines'
import { localTimestamp } from './log-time'

const MOST_DAYS = 31

/** An entry that matches, still as text: most are only counted. */
interface Match {
  line: string
  time: number
  place: number
}

/** One page of the entries that match, newest first. */
export async function searchLog(logsFolder: string, query: LogQuery): Promise<LogQueryResult> {
  const { page = 1, pageSize = 20 } = query
  const start = (page - 1) * pageSize
  const items: LogEntry[] = []
  let total = 0
  for (const day of daysOf(query)) {
    const file = path.join(logsFolder, `${day}.log`)
    const { count, newest } = await searchDay(file, query, start + pageSize - total)
    for (const { line } of newest.slice(Math.max(0, start - total))) items.push(JSON.parse(line))
    total += count
  }
  return { total, page, pageSize, items }
}

/** Counts the matching entries of a day and gives as many of the newest as the page can need. */
async function searchDay(file: string, { keyword, level }: LogQuery, wanted: number) {
  const text = String(keyword ?? '').toLowerCase()
  const levelText = level && JSON.stringify(level)
  const newest: Match[] = []
  let count = 0
  for await (const lines of readLineBatches(file)) {
    for (const line of lines) {
      // Looking through the text costs far less than parsing it.
      if (levelText && !line.includes(levelText)) continue
      if (text && !line.toLowerCase().includes(text)) continue
      const entry = parse(line)
      if (!entry || (level && entry.level !== level)) continue
      count++
      if (wanted > 0) newest.push({ line, time: Date.parse(entry.ts) || 0, place: count })
    }
    if (newest.length > 2 * wanted) keepNewest(newest, wanted)
  }
  keepNewest(newest, wanted)
  return { count, newest }
}

/** Entries of one moment keep the order of their lines. */
function keepNewest(matches: Match[], wanted: number) {
  matches.sort((a, b) => b.time - a.time || a.place - b.place)
  matches.length = Math.max(0, Math.min(matches.length, wanted))
}

function parse(line: string): LogEntry | null {
  try {
    return JSON.parse(line)
  } catch {
    return null
  }
}

/** The names of the local days to search, newest first; at most the last 31 of the range. */
function daysOf({ startDate, endDate }: LogQuery): string[] {
  const now = new Date()
  const end = localDay(endDate) ?? now
  const start = localDay(startDate) ?? new Date(now.getTime() - 7 * 24 * 60 * 60 * 1000)
  const first = dayName(start)
  const days: string[] = []
  // At noon, so that a change to summer time neither skips nor repeats a day.
  const day = new Date(end.getFullYear(), end.getMonth(), end.getDate(), 12)
  while (days.length < MOST_DAYS && dayName(day) >= first) {
    days.push(dayName(day))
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
