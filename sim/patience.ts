/**
 * How long a test waits for what must come, in milliseconds. It costs nothing while all is well, so it
 * is meant for the slowest machine; TEST_PATIENCE gives another one in seconds.
 */
export const PATIENCE_MS = Number(process.env.TEST_PATIENCE || 120) * 1000
