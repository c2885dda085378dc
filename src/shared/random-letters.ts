/** So many random digits and small letters, for names that must not meet. */
export function randomLetters(count: number): string {
  const letter = () => Math.floor(Math.random() * 36).toString(36)
  return Array.from({ length: count }, letter).join('')
}
