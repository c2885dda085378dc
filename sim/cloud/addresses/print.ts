import { id, record } from '../forms'
import { healthReport, takeHealthReport } from '../health-report'
import { malformed, ok, refused } from '../replies'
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

  'POST /print/printer/init-mobile-printer-list': (call) => ofStore(call, call.shop.printers),

  'POST /print/photo-print/init-photo-printer-list': (call) =>
    ofStore(call, call.shop.photo_printers),

  'POST /print/printer/health-report': ({ shop, body }) => {
    const wrong = record(healthReport)(body)
    if (wrong) return malformed(wrong)
    takeHealthReport(shop, body)
    return ok()
  },
}

const place = record({ terminal_id: id, store_id: id, tenant_id: id })

/** The ids travel as numbers or texts. */
function ofStore({ body }: Call, printers: { store_id: number }[]) {
  const wrong = place(body)
  if (wrong) return malformed(wrong)
  return ok(printers.filter(({ store_id }) => String(store_id) === String(body.store_id)))
}
