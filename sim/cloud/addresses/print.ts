import { ok, refused } from '../replies'
import { storeInfo } from '../shop-queries'
import { terminalOf } from '../terminals'
import type { Addresses, Call } from '.'

export const print: Addresses = {
  'POST /print/file-config/get-config': ({ shop, body }) => {
    const terminal = terminalOf(shop, String(body.device_unique_id ?? ''))
    // Callers look for this text to tell an unbound device from a fault.
    if (!terminal) return refused('终端记录不存在', { code: 404 })
    return ok({ ...terminal, ...storeInfo(shop, terminal.store_id) })
  },

  'POST /print/printer/init-mobile-printer-list': (call) =>
    ok(call.shop.printers.filter(ofStore(call))),

  'POST /print/photo-print/init-photo-printer-list': (call) =>
    ok(call.shop.photo_printers.filter(ofStore(call))),
}

/** The ids travel as texts. */
const ofStore =
  ({ body }: Call) =>
  (printer: { store_id: number }) =>
    String(printer.store_id) === String(body.store_id)
