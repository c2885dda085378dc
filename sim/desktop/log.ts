import { record, thisPc } from '../pc'

const LONGEST_ADDRESS = 200

/** One line in the log of everything that happens on the desktop. */
export function note(event: string, details: { url?: string; [name: string]: unknown } = {}) {
  // A data address holds a whole page.
  const url = details.url?.slice(0, LONGEST_ADDRESS)
  record(thisPc(), 'desktop', { event, ...details, url })
}
