import { vi } from 'vitest'
import { toast } from '../feedback'

/** From now on toasts are noted instead of shown, each with its kind. */
export function hearToasts(): string[] {
  const heard: string[] = []
  for (const kind of ['info', 'success', 'warning', 'error'] as const) {
    vi.spyOn(toast, kind).mockImplementation((text) => void heard.push(`${kind}: ${text}`))
  }
  return heard
}
