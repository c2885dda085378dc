/** Time limits and counts of the ways out of the program and back into it; milliseconds. */

export const CRASH_MAX_RESTARTS = 5
export const CRASH_WINDOW_MS = 5 * 60_000

export const TASK_CHECK_TIMEOUT_MS = 3000
export const CLEANUP_TIMEOUT_MS = 5000
export const CLOSE_FORCE_EXIT_DELAY_MS = 3000

/** A task that has been printing for longer is a leftover of an earlier run. */
export const STALE_PROCESSING_MS = 30 * 60_000

export const RECOVERY_COUNTDOWN_SECONDS = 15
