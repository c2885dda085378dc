/** How long the operation log keeps a day: what the operator asked for, within reason. */
export function boundLogDays(days: unknown): number {
  return Math.min(365, Math.max(1, Number(days) || 30))
}
