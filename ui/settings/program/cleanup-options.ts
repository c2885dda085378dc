import type { FileSettings } from './program-settings'

/** How the main process clears up old files and days of the operation log. */
export const cleanupOptions = (
  { downloadDir, saveDays }: FileSettings,
  logSaveDays: number | null,
) => ({
  saveDays,
  logSaveDays: logSaveDays ?? undefined,
  monitorDir: downloadDir,
  downloadDir,
})
