import { record, thisPc } from '../pc'

/** One line in the log of everything that happens on the desktop. */
export function note(event: string, details: Record<string, unknown> = {}) {
  record(thisPc(), 'desktop', { event, ...details })
}
