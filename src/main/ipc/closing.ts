import type { ClosingRequests } from '../../shared/bridge/requests'
import { getClosePasswordPrompt } from '../closing/password-prompt'
import { handleRequests } from './handle'

/** Answers what the page asks about the way out of the program. */
export function register() {
  handleRequests<ClosingRequests>({
    'get-close-password-prompt': getClosePasswordPrompt,
  })
}
