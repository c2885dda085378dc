import { beforeEach, expect, test } from 'vitest'
import { queueSwitchRetry } from '../stores/switch-retry'
import { setUpPage } from '../test-tools/test-page'
import { applyServerSwitches } from './switches'

const SAVE = '/print/file-config/save-switch-config'

let page: Awaited<ReturnType<typeof setUpPage>>
beforeEach(async () => {
  page = await setUpPage()
})

test('the switches of the cloud count here, unless this PC cannot keep them', async () => {
  const config = { is_dark: '1', is_voice: 0, auto_start: null, minimize_to_tray: 1 } as never
  // The operator has switched it off while the cloud was away, which still has it on.
  await page.main.bridge.updateAppConfig({ minimize_to_tray: false })
  queueSwitchRetry({ key: 'minimize_to_tray', value: false, deviceUniqueId: 'this PC' })
  page.main.instead('update-app-config', { value: { success: true, diskSaved: false } })
  await applyServerSwitches(config)
  expect(document.documentElement.classList.contains('dark')).toBe(false)
  expect(page.main.sentTo('clear-reinstall-bind')).toEqual([])

  page.main.instead('update-app-config')
  await applyServerSwitches(config)
  expect(await page.main.bridge.getLocalConfig()).toMatchObject({
    is_dark: true,
    is_voice: false,
    auto_start: true,
    minimize_to_tray: false,
  })
  expect(document.documentElement.classList.contains('dark')).toBe(true)
  expect(localStorage.getItem('printer_voice_enabled')).toBe('false')
  expect(page.main.sentTo('clear-reinstall-bind')).toHaveLength(1)
  // Only now the change that the cloud had refused goes out.
  const change = { device_unique_id: 'this PC', minimize_to_tray: false }
  await expect.poll(() => page.cloud.bodiesOf(SAVE)).toEqual([change])
})
