import type { Frame, Shop } from '../shop'
import { nextId } from '../shop-queries'
import { terminalOf } from '../terminals'
import { type EnteredFile, enterFile, type Fields, type PrintFile } from './print-file'

/**
 * Where an order names what it prints: order lines and files; files alone, with their settings; lines
 * alone; lines under their other name; or one file named by the order itself.
 */
export type OrderForm = 'lines and files' | 'files' | 'lines' | 'order_items' | 'one file'

export interface OrderDetails {
  files: PrintFile[]
  form?: OrderForm
  /** "{n}" in an id or number stands for the next free one */
  id?: number | string
  sn?: string
  /** more members of the order data, or other ones; undefined leaves one out */
  data?: Fields
}

/**
 * An order as the order server sends it: its files are parted by printer, and each printer's part goes
 * out as a print group in a frame of its own.
 */
export function orderFrames(shop: Shop, device: string, url: string, order: OrderDetails): Frame[] {
  const terminal = terminalOf(shop, device)
  const store = shop.stores.find(({ store_id }) => store_id === terminal?.store_id)
  const now = new Date().toISOString()
  const next = nextId(shop.orders.map(numberIn), firstNumber())
  const filled = (text: string) => text.replace('{n}', `${next}`)
  const orderId = typeof order.id === 'string' ? filled(order.id) : (order.id ?? next)
  const sn = filled(order.sn ?? `P${now.slice(0, 10).replaceAll('-', '')}{n}`)
  const folder = `${url}/files/${encodeURIComponent(orderId)}`

  const placed = order.files.map((file, index) => {
    const { name, alias = '' } = printerFor(shop, store?.store_id, file) ?? {}
    const entered = enterFile(`${folder}/${index + 1}`, next * 100 + index + 1, file)
    return { printer: file.printer ?? name, alias, ...entered }
  })

  return [...new Set(placed.map(({ printer }) => printer))].map((printer, index) => {
    const group = placed.filter((file) => file.printer === printer)
    const isPhoto = group.some(({ line }) => line.product_type === 2)
    const pickup_code = isPhoto ? '' : String(next).slice(-4)
    return {
      type: 'new_print_order',
      order_id: orderId,
      timestamp: now,
      order_data: {
        id: orderId,
        order_no: sn,
        order_sn: sn,
        group_id: index + 1,
        tenant_id: store?.tenant_id ?? 0,
        store_id: store?.store_id ?? 0,
        terminal_id: terminal?.terminal_id ?? 0,
        device_unique_id: device,
        member_id: 7,
        member_name: '李同学',
        target_printer: printer,
        target_printer_alias: group[0]?.alias,
        printer_type: isPhoto ? 2 : 1,
        payment_status: 'paid',
        total_amount: '1.50',
        add_time: now,
        pickup_code,
        pickup_code_url: isPhoto ? '' : `${folder}/0/pickup-code.pdf?code=${pickup_code}`,
        ...contents[order.form ?? 'lines and files'](group),
        ...order.data,
      },
    }
  })
}

/** A terminal remembers its orders when a cloud begins anew, so the numbers must go on: with the seconds. */
const firstNumber = () => Math.max(50001, Math.floor((Date.now() - Date.UTC(2024, 0)) / 1000))

const numberIn = ({ order_id }: { order_id: unknown }) =>
  Number(/\d+/.exec(String(order_id))?.[0] ?? 0)

function printerFor(shop: Shop, store: number | undefined, { photo, colour, printer }: PrintFile) {
  const printers = photo ? shop.photo_printers : shop.printers
  if (printer) return printers.find(({ name }) => name === printer)
  const active = printers.filter(({ is_active, store_id }) => is_active && store_id === store)
  const type = colour ? 'cs' : 'hb'
  const suitable = active.find((one) => 'type' in one && one.type === type) ?? active[0]
  // Without a printer's name the order would wait at the terminal for ever.
  if (!suitable) throw new Error(refusal(shop, store, photo !== undefined))
  return suitable
}

/** Why the cloud takes no such order, by its own codes. */
function refusal(shop: Shop, store: number | undefined, isPhoto: boolean) {
  if (store === undefined) return 'terminal_not_found: the terminal belongs to no shop'
  const printers = [...shop.printers, ...shop.photo_printers]
  if (!printers.some(({ store_id }) => store_id === store)) {
    return 'store_no_printer: the shop has no printer'
  }
  return isPhoto
    ? 'photo_printer_no_match: the shop has no photo printer that is switched on'
    : 'printer_no_match: the shop has no document printer that is switched on'
}

/** An order line carries its settings as a text; without lines they stand as they are. */
const linesOf = (group: EnteredFile[]) =>
  group.map(({ line, content }) => ({ product_content: JSON.stringify(content), ...line }))

const contents: Record<OrderForm, (group: EnteredFile[]) => Fields> = {
  'lines and files': (group) => ({ items: linesOf(group), files: group.map(({ file }) => file) }),
  files: (group) => ({
    files: group.map(({ file, content }) => ({ product_content: content, ...file })),
  }),
  lines: (group) => ({ items: linesOf(group) }),
  order_items: (group) => ({ order_items: linesOf(group), files: group.map(({ file }) => file) }),
  'one file': ([only]) => ({
    order_item_id: only?.file.order_item_id,
    file_name: only?.file.name,
    file_type: only?.file.type,
    file_path: only?.file.url,
    product_content: only?.content,
  }),
}
