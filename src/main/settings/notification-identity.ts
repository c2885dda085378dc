import type { App } from 'electron'
import { getAppId } from '../../shared/environment'

export const PRODUCT_NAME = '澜舟印坊'

/**
 * The id under which Windows shows our notifications. Windows knows an installed program by the id of
 * its Start-menu shortcut; without such a shortcut it shows the id itself, so that is the name.
 */
export const resolveAppUserModelId = (app: Pick<App, 'isPackaged'>): string =>
  app.isPackaged ? getAppId() : PRODUCT_NAME
