import type { Shop, Terminal } from './shop'
import { nextId } from './shop-queries'

const switches = [
  'auto_start',
  'is_dark',
  'minimize_to_tray',
  'check_update_on_startup',
  'is_voice',
] as const

/** The terminal of a device; a device met for the first time may join a store at once. */
export function terminalOf(shop: Shop, device: string): Terminal | undefined {
  const known = shop.terminals.find(({ device_unique_id }) => device_unique_id === device)
  if (known || !device || shop.new_devices_join_store === null) return known
  if (shop.unbound_devices.includes(device)) return undefined
  return bind(shop, device, shop.new_devices_join_store)
}

export function bind(shop: Shop, device: string, storeId: number): Terminal {
  const known = shop.terminals.find(({ device_unique_id }) => device_unique_id === device)
  if (known) {
    known.store_id = storeId
    return known
  }
  const terminal: Terminal = {
    terminal_id: nextId(
      shop.terminals.map(({ terminal_id }) => terminal_id),
      3001,
    ),
    store_id: storeId,
    device_unique_id: device,
    alias: '',
    close_password: '',
    auto_start: 1,
    is_dark: 0,
    minimize_to_tray: 1,
    check_update_on_startup: 1,
    is_voice: 1,
    auto_retry_failed: 2,
    save_days: 1,
    save_log_days: 30,
  }
  shop.terminals.push(terminal)
  shop.unbound_devices = shop.unbound_devices.filter((other) => other !== device)
  return terminal
}

/** Takes a device from its store, until somebody binds it again. */
export function unbind(shop: Shop, device: string) {
  shop.terminals = shop.terminals.filter(({ device_unique_id }) => device_unique_id !== device)
  shop.unbound_devices.push(device)
}

/** Takes the switches that a terminal sent; one set up again gets back what the cloud remembers. */
export function takeSwitches(terminal: Terminal, sent: Record<string, unknown>) {
  for (const key of switches) {
    if (!sent.reinstall && key in sent) terminal[key] = sent[key] ? 1 : 0
  }
  return Object.fromEntries(switches.map((key) => [key, terminal[key]]))
}
