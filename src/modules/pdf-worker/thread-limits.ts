/**
 * For each thread that reads customers' files. In Electron all threads of a process share 4 GB for their objects: one
 * without a limit of its own could use them up, which ends the process with all that it works on. This is room for
 * 100 MB of scans, for 20,000 pages, or for 2,000 pages of tables; a file made to harm is at its end within seconds.
 * In Node without Electron, where the tests run, a document takes about twice as much.
 */
export const THREAD_LIMITS = { maxOldGenerationSizeMb: 256 }

/** What the shop reads of a file that needs more. */
export const TOO_MUCH = '内容过大，无法处理'
