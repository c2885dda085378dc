import { app } from 'electron'
import { type CommandFailure, runCommand } from '../../modules/base/windows-command'
import { t } from '../../shared/messages'
import { PRODUCT_NAME } from '../settings/notification-identity'

export type AutostartResult = { success: true } | { success: false; error: string }
export type AutostartStatus =
  { success: true; enabled: boolean } | { success: false; error: string }

const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'
const VALUE = [RUN_KEY, '/v', PRODUCT_NAME]

const isWindows = () => process.platform === 'win32'
const reg = (...args: string[]) => runCommand('reg', args, { timeLimit: 10_000 })

/** Starts the program with Windows, or no longer. */
export async function setAutostart(enable: unknown): Promise<AutostartResult> {
  if (!isWindows()) return { success: false, error: t('main.autostart.windowsOnly') }
  const failure = enable ? await addValue() : await deleteValue()
  if (!failure) return { success: true }
  console.error('[Autostart] not changed:', failure.error)
  const text = isRefusal(failure) ? 'main.autostart.blocked' : 'main.autostart.failed'
  return { success: false, error: t(text) }
}

export async function getAutostartStatus(): Promise<AutostartStatus> {
  if (!isWindows()) return { success: false, error: t('main.autostart.windowsOnly') }
  const { success } = await reg('query', ...VALUE)
  return { success: true, enabled: success }
}

async function addValue() {
  const command = `"${app.getPath('exe')}"`
  const result = await reg('add', ...VALUE, '/t', 'REG_SZ', '/d', command, '/f')
  return result.success ? null : result
}

/** A value that was not there is a success; one that is still there, or may be, is none. */
async function deleteValue() {
  const result = await reg('delete', ...VALUE, '/f')
  if (result.success) return null
  const query = await reg('query', ...VALUE)
  const isGone = !query.success && query.exitCode === 1 && !isRefusal(query)
  return isGone ? null : result
}

/** Security software refuses with Windows' "access denied", in words or only as code 5. */
function isRefusal({ error }: CommandFailure) {
  return /Access is denied|拒绝访问|(?:error|code|错误)\W*5\b/i.test(error)
}
