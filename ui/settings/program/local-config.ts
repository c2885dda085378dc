import type { AppConfig } from '../../../src/shared/records/app-config'
import { bridge } from '../../bridge'

/** What drives the program on this PC; nothing when it cannot be read. */
export const readLocalConfig = () => bridge.getLocalConfig().catch(() => null)

/** Fails unless the main process has taken over the changes and will know them after a restart, too. */
export async function keepLocally(changes: Partial<AppConfig>) {
  const { diskSaved, autostartFailed, message } = await bridge.updateAppConfig(changes)
  if (autostartFailed) throw new Error(message)
  if (diskSaved === false) throw new Error('本地配置落盘失败')
}
