/** Says what is wrong with a value; nothing when it is right. */
export type Rule = (value: unknown) => string | undefined

/**
 * Builds a rule from a test and its wording: `text` given 5 says "must be a text, not 5". The
 * value is cut at 80 characters; `undefined` has no JSON form, hence the `?.`.
 */
const rule =
  (what: string, holds: (value: unknown) => boolean): Rule =>
  (value) =>
    holds(value) ? undefined : `must be ${what}, not ${JSON.stringify(value)?.slice(0, 80)}`

const isText = (value: unknown) => typeof value === 'string'
const isWhole = (value: unknown) => Number.isInteger(value) && Number(value) >= 0

export const text = rule('a text', (value) => isText(value) && value !== '')
export const anyText = rule('a text, maybe empty', isText)
export const count = rule('a whole number', isWhole)
/**
 * 7 and "7" both pass; `Boolean` turns away 0 and the empty text.
 */
export const id = rule('an id', (value) => (isText(value) || isWhole(value)) && Boolean(value))
export const isoTime = rule('a time like 2024-01-31T08:00:00.000Z', (value) =>
  /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(String(value)),
)
/** later than 2001, so that seconds are found out */
export const milliseconds = rule(
  'a time in milliseconds',
  (value) => isWhole(value) && Number(value) > 1e12,
)
export const oneOf = (...values: unknown[]) =>
  rule(`one of ${JSON.stringify(values)}`, (value) => values.includes(value))

export const orNull =
  (other: Rule): Rule =>
  (value) =>
    value === null ? undefined : other(value)

/**
 * `record` reads an absent member as `undefined`, so this lets a field be left out. `null` still
 * goes to the other rule.
 */
export const optional =
  (other: Rule): Rule =>
  (value) =>
    value === undefined ? undefined : other(value)

export const record =
  (fields: Record<string, Rule>): Rule =>
  (value) => {
    if (typeof value !== 'object' || value === null) return rule('an object', () => false)(value)
    const members = value as Record<string, unknown>
    for (const [name, check] of Object.entries(fields)) {
      const wrong = check(members[name])
      // Each level puts its name or index in front, so a nested complaint reads as a path:
      // "offline 0 error_message must be a text, maybe empty, not undefined". Members without a
      // rule are ignored.
      if (wrong) return `${name} ${wrong}`
    }
  }

export const listOf =
  (entry: Rule): Rule =>
  (value) => {
    if (!Array.isArray(value)) return rule('a list', () => false)(value)
    const wrong = value.map(entry)
    // An empty list finds nothing wrong, gets -1 and passes.
    const first = wrong.findIndex(Boolean)
    return first < 0 ? undefined : `${first} ${wrong[first]}`
  }
