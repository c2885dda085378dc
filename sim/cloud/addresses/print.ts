/*
 * Ties a device to a store, tells a bound device its settings, and takes in printer health
 * reports. The device_unique_id is the key throughout: bind records a terminal under it, and
 * get-config finds that terminal again and adds the details of its store.
 */
import { anyText, id, oneOf, optional, record, text } from '../forms'
import { healthReport, takeHealthReport } from '../health-report'
import { malformed, ok, refused } from '../replies'
import { storeInfo } from '../shop-queries'
import { bind, takeSwitches, terminalOf } from '../terminals'
import type { Addresses } from '.'

/**
 * The switches travel as 0 or 1, and each may be left out.
 */
const flag = optional(oneOf(0, 1))
const binding = record({
  device_unique_id: text,
  tenant_id: id,
  store_id: id,
  computer_name: anyText,
  os_type: anyText,
  auto_start: flag,
  is_dark: flag,
  minimize_to_tray: flag,
  check_update_on_startup: flag,
  is_voice: flag,
  reinstall: flag,
})

export const print: Addresses = {
  /** For the wizard, before anybody has logged in. The ids are the printing platform's. */
  'POST /print/terminal-bind/bind': ({ shop, body }) => {
    const wrong = binding(body)
    if (wrong) return malformed(wrong)
    // The answer uses the ids of the store found, so they do not depend on whether the call sent
    // numbers or texts.
    const { store_id, tenant_id } = storeInfo(shop, Number(body.store_id))
    if (tenant_id !== Number(body.tenant_id)) return refused('该门店不属于所选商家')
    const terminal = bind(shop, String(body.device_unique_id), store_id)
    const { terminal_id } = terminal
    return ok({ terminal_id, tenant_id, store_id, switch_config: takeSwitches(terminal, body) })
  },

  'POST /print/file-config/get-config': ({ shop, body }) => {
    const terminal = terminalOf(shop, String(body.device_unique_id ?? ''))
    // Callers look for this text to tell an unbound device from a fault.
    if (!terminal) return refused('终端记录不存在', { code: 404 })
    // The store's fields are spread last and win where both have a field of the same name.
    return ok({ ...terminal, ...storeInfo(shop, terminal.store_id) })
  },

  'POST /print/printer/health-report': ({ shop, body }) => {
    const wrong = record(healthReport)(body)
    if (wrong) return malformed(wrong)
    takeHealthReport(shop, body)
    return ok()
  },
}
