const two = (number: number) => String(number).padStart(2, '0')

function read(value: unknown): Date | undefined {
  if (!value) return undefined
  const date = new Date(value as string)
  return Number.isNaN(date.getTime()) ? undefined : date
}

const dayOf = (date: Date) =>
  `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`

/** The local day as "2027-01-31"; nothing for what is no date. */
export function localDay(value: unknown): string | undefined {
  const date = read(value)
  return date && dayOf(date)
}

/** Local day and time as "2027-01-31 08:05:09"; nothing for what is no date. */
export function localTime(value: unknown): string | undefined {
  const date = read(value)
  if (!date) return undefined
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join(':')
  return `${dayOf(date)} ${time}`
}
