/** Local wall-clock time that ends in "Z" all the same; stored logs and their readers rely on it. */
export function localTimestamp(instant: Date): string {
  return new Date(instant.getTime() - instant.getTimezoneOffset() * 60_000).toISOString()
}
