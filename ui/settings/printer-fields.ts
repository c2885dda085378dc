/** What a record joins by commas. */
export const partsOf = (joined: unknown): string[] =>
  (typeof joined === 'string' ? joined.split(',') : []).map((part) => part.trim()).filter(Boolean)
