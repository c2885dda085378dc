/** A text, or a record of which one field is shown and one is meant. */
export type Option = string | Record<string, unknown>

export const fieldOf = (option: Option, key: string) =>
  typeof option === 'string' ? option : String(option[key] ?? option)
