/*
 * Keeps a store's document printers and photo printers, two lists in the shop that share the same
 * code. Each address names its list and, where fields are sent, a table of rules. That table works
 * twice: checked validates the body with it, and sent copies the fields it names into the record.
 * Changing and removing both go through onRecord, which finds the printer by id and refuses when
 * there is none.
 */
import { anyText, id, oneOf, optional, type Rule, record, text } from '../forms'
import { loggedOut, malformed, ok, type Reply, refused } from '../replies'
import type { Shop } from '../shop'
import { nextId } from '../shop-queries'
import type { Addresses, Call } from '.'

/**
 * Calls must carry these three ids, but sent leaves them out, so an update cannot move a printer
 * to another store.
 */
const place = { terminal_id: id, store_id: id, tenant_id: id }
const flag = oneOf(true, false, 1, 0)
/**
 * Of these fields sent keeps only is_active, so switching a printer leaves the rest of its record
 * alone.
 */
const switched = { id, is_active: flag, device_unique_id: anyText }
/** The wizard asks before it knows a store, and then sends 0. */
const maybeId: Rule = (value) => (value === 0 ? undefined : id(value))

const common = { ...place, name: text, alias: text, is_active: flag }
const documentPrinter = {
  ...common,
  type: oneOf('hb', 'cs'),
  print_mode: oneOf('dm', 'sm'),
  paper_code: text,
  is_priority: optional(flag),
  is_dedicated: optional(flag),
  allow_bw_print: optional(flag),
  sort_page_color: optional(flag),
}
/**
 * The size may come as text or number and is stored the way it was sent.
 */
const photoPrinter = { ...common, photo_size: oneOf('5', '6', 5, 6), method: text }

const papers = [
  ...['A3', 'A4', 'A5', 'B4', 'B5'].map((size) => ({ paper_code: size, paper_name: size })),
  { paper_code: '16K', paper_name: '16开' },
]
const printerOptions = {
  printer_types: { hb: '黑白', cs: '彩色' },
  print_modes: { dm: '单面', sm: '双面' },
  papers,
}
const methods = [
  { value: 'cy', label: '仅冲印' },
  { value: 'hdcy', label: '换底冲印' },
  { value: 'hzcy', label: '换装冲印' },
]

/** The printers of a store; only their two lists and what is for guests is told without a login. */
export const printers: Addresses = {
  'POST /print/printer/init-mobile-printer-list': (call) => ofStore(call, 'printers'),
  'POST /print/printer/create': forOperators((call) => create(call, 'printers', documentPrinter)),
  'POST /print/printer/create-guest': (call) => create(call, 'printers', documentPrinter),
  'POST /print/printer/update': forOperators((call) =>
    change(call, 'printers', { id, ...documentPrinter }),
  ),
  'POST /print/printer/set-active': forOperators((call) => change(call, 'printers', switched)),
  'POST /print/printer/delete': forOperators((call) => remove(call, 'printers')),
  'POST /print/printer/init-config': forOperators(() => ok(printerOptions)),
  'POST /print/printer/init-guest-config': ({ body }) =>
    checked({ tenant_id: maybeId, store_id: maybeId }, body) ?? ok(printerOptions),

  'POST /print/photo-print/init-photo-printer-list': (call) => ofStore(call, 'photo_printers'),
  'POST /print/photo-print/create-photo-printer': forOperators((call) =>
    create(call, 'photo_printers', photoPrinter),
  ),
  'POST /print/photo-print/update-photo-printer': forOperators((call) =>
    change(call, 'photo_printers', { id, ...photoPrinter }),
  ),
  'POST /print/photo-print/update-photo-printer-status': forOperators((call) =>
    change(call, 'photo_printers', switched),
  ),
  'POST /print/photo-print/delete-photo-printer': forOperators((call) =>
    remove(call, 'photo_printers'),
  ),
  'POST /print/photo-print/init-photo-config': forOperators(({ shop }) =>
    ok({ methods, photo_sizes: shop.photo_sizes }),
  ),
}

type Family = 'printers' | 'photo_printers'
type Fields = Record<string, Rule>
type Answer = (call: Call) => Reply

/**
 * Asks only whether a token came along. An unknown token has been turned away before, in answer,
 * as these paths lie outside /auth and /activity.
 */
function forOperators(answer: Answer): Answer {
  return (call) => (call.token ? answer(call) : loggedOut())
}

/**
 * Gives undefined when all is well, so callers can go on with `??` or an early return.
 */
function checked(fields: Fields, body: unknown) {
  const wrong = record(fields)(body)
  return wrong ? malformed(wrong) : undefined
}

/**
 * Hands out the shop's own array, not a copy; create and remove rely on this, since they push to
 * and splice it. The type names only what both kinds of printer have in common.
 */
const recordsOf = (shop: Shop, family: Family): { id: number; store_id: number }[] => shop[family]

/** What a record takes over from a call; a flag that was left out is off. */
const sent = (fields: Fields, body: Call['body']) =>
  Object.fromEntries(
    Object.keys(fields)
      .filter((name) => !(name in place || name === 'id' || name === 'device_unique_id'))
      .map((name) => [name, body[name] ?? false]),
  )

/** The ids travel as numbers or texts. */
function ofStore({ shop, body }: Call, family: Family) {
  const isHere = ({ store_id }: { store_id: number }) => String(store_id) === String(body.store_id)
  // All three ids must be well formed, but only store_id selects the printers.
  return checked(place, body) ?? ok(recordsOf(shop, family).filter(isHere))
}

/** Makes a second record of a printer when it is asked to, as the cloud does. */
function create({ shop, body }: Call, family: Family, fields: Fields) {
  const wrong = checked(fields, body)
  if (wrong) return wrong
  // Ids of both lists are passed on, so the new id is chosen with regard to printers of either
  // kind.
  const used = [...shop.printers, ...shop.photo_printers].map((printer) => printer.id)
  const made = { id: nextId(used, 1), store_id: Number(body.store_id), error_status: 0 }
  // Neither id nor store_id can be overwritten by the spread, because sent skips both names.
  recordsOf(shop, family).push({ ...made, ...sent(fields, body) })
  return ok({ data: { id: made.id } })
}

function change(call: Call, family: Family, fields: Fields) {
  const wrong = checked(fields, call.body)
  if (wrong) return wrong
  // Fields left out are set to false, not kept: an update without is_priority turns that flag off.
  // A caller has to send the full set each time.
  return onRecord(call, family, (printer) => Object.assign(printer, sent(fields, call.body)))
}

/**
 * The printer comes from the same array, so indexOf always finds it and splice removes just that
 * one.
 */
const remove = (call: Call, family: Family) =>
  checked({ id }, call.body) ??
  onRecord(call, family, (printer, all) => all.splice(all.indexOf(printer), 1))

type Records = ReturnType<typeof recordsOf>

/**
 * Runs act only when the id is known, compared as text, so "7" finds printer 7. What act returns
 * is ignored; it works by changing the printer or the list.
 */
function onRecord(
  { shop, body }: Call,
  family: Family,
  act: (printer: Records[number], all: Records) => unknown,
) {
  const all = recordsOf(shop, family)
  const printer = all.find((known) => String(known.id) === String(body.id))
  if (!printer) return refused('打印机不存在')
  act(printer, all)
  return ok()
}
