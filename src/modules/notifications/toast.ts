import fs from 'node:fs'
import { Notification } from 'electron'
import { t } from '../../shared/messages'
import { getResourcePath } from '../base/resource-path'
import { itemCountOf, type NoticeData, referenceOf } from './order-texts'

export const getNotificationIconPath = (name: string) => getResourcePath(`src/assets/icons/${name}`)

/** Windows shows a PNG in a toast, and an icon file only at times. */
function findIcon(): string | undefined {
  try {
    return ['icon_256.png', 'icon.ico']
      .map(getNotificationIconPath)
      .find((icon) => fs.existsSync(icon))
  } catch (error) {
    console.warn('[Notification] 图标不可用:', (error as Error).message)
    return undefined
  }
}

/** Windows' own notice beside the pop-up; it shows the program's identity by itself. Never fails. */
export function showSystemNotificationNative(
  title: string,
  message: string,
  data: NoticeData | null,
): void {
  try {
    const count = data && itemCountOf(data)
    const lines = [
      ...(data ? [t('main.notif.orderNo', { sn: referenceOf(data) })] : []),
      message,
      ...(count ? [t('main.notif.itemCount', { count })] : []),
    ]
    const notification = new Notification({
      title,
      body: lines.join('\n'),
      icon: findIcon(),
      silent: false,
      // five seconds
      timeoutType: 'default',
    })
    notification.show()
  } catch (error) {
    console.warn('[Notification] 系统通知发送失败:', (error as Error).message)
  }
}
