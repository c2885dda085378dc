/*
 * Drives the operator's page: it fetches the cloud's status about once a second and writes it into
 * the elements of the page, and it sends each submitted form by fetch so that the page stays. Both
 * meet in refresh, which also runs after a submission to show its effect at once. Apart from the
 * text of the last drawn orders, no state is kept; the rest is drawn anew from each status.
 */
import type { Fault } from '../faults'
import type { Order } from '../shop'
import type { RequestEntry } from '../web-server'

type Group = Omit<Order, 'message'> & { printer?: string }

/**
 * The shape that the reply of /_control/status is taken to have. Nothing checks it at run time, so
 * it has to change together with the sender.
 */
interface Status {
  linked: string[]
  accounts: { username: string; password: string }[]
  sms: { phone: string; code: string; scene: string }[]
  phones: { phone: string; who: string }[]
  printers: string[]
  faults: Record<string, Fault>
  release: { version: string; channel: string } | null
  orders: Group[]
  notes: string[]
  frames: { at: string; from: 'terminal' | 'cloud'; frame: unknown }[]
  requests: RequestEntry[]
}

/** Runs in the browser, where nothing but its own text arrives: it uses nothing from outside. */
export function operate() {
  const element = <T extends HTMLElement>(id: string) => document.getElementById(id) as T
  const show = (id: string, text: string) => {
    element(id).textContent = text
  }
  const time = (at: string) => new Date(at).toLocaleTimeString()
  // Copies before reversing, because reverse works in place and would turn the caller's list
  // around.
  const latestFirst = <T>(entries: T[], line: (entry: T) => string) =>
    [...entries].reverse().map(line).join('\n')

  /** Redrawn only when it changed, so that no button vanishes under the mouse. */
  let drawn = ''
  function showOrders(groups: Group[]) {
    if (JSON.stringify(groups) === drawn) return
    drawn = JSON.stringify(groups)
    const table = element<HTMLTableElement>('orders')
    // The actions and their labels come from a data attribute of the table, since this function
    // cannot import them.
    const actions: Record<string, string> = JSON.parse(table.dataset.actions ?? '{}')
    table.replaceChildren()
    // One row an order, the last in the list on top: groups with the ids 7, 7, 8 are reversed to
    // 8, 7, 7, and the set keeps 8, 7.
    for (const id of new Set(groups.map(({ order_id }) => order_id).reverse())) {
      const row = table.insertRow()
      row.insertCell().textContent = String(id)
      row.insertCell().textContent = groups
        .filter(({ order_id }) => order_id === id)
        .map(({ items, closed, printer }) => {
          // The reason for closing takes the place of the items' states.
          return `${printer}: ${closed ?? items.map(({ status }) => status).join(', ')}`
        })
        .join('\n')
      const buttons = Object.entries(actions).map(([action, label]) => {
        const button = document.createElement('button')
        button.textContent = label
        // The whole change travels in the query of the button's own address; the submit handler
        // then sends an empty body.
        const change = new URLSearchParams({ order_id: String(id), action })
        button.setAttribute('formaction', `/_control/change?${change}`)
        return button
      })
      row.insertCell().append(...buttons.flatMap((button) => [button, ' ']))
    }
  }

  async function refresh() {
    const now: Status = await (await fetch('/_control/status')).json()
    const { linked, accounts, release } = now
    const away = 'No terminal is linked. Orders and notices wait for it.'
    show('link', linked.length ? `Linked: ${linked.join(', ')}` : away)
    const logins = accounts.map(({ username, password }) => `${username} / ${password}`)
    show('account', `Login at the terminal: ${logins.join(', ')}`)
    const codes = now.sms.map(({ phone, code, scene }) => `${phone}: ${code} (${scene})`)
    show('sms', codes.length ? `Last codes by SMS: ${codes.reverse().join(', ')}` : '')
    show('phones', now.phones.map(({ phone, who }) => `${phone}: ${who}`).join('\n'))
    const printers = element<HTMLSelectElement>('printers')
    // One option means that only the page's own entry is there. Filling the list just then keeps
    // the operator's choice from being reset with every refresh.
    if (printers.length === 1)
      printers.append(...now.printers.map((name) => new Option(name, name)))
    const faults = Object.entries(now.faults).map(
      ([path, fault]) => `${path} ${JSON.stringify(fault)}`,
    )
    show('faults', faults.join(', ') || 'none')
    show('release', release ? `${release.version} (${release.channel})` : 'none')
    showOrders(now.orders)
    show('notes', latestFirst(now.notes, String) || 'nothing yet')
    show(
      'frames',
      latestFirst(now.frames, ({ at, from, frame }) =>
        [time(at), from === 'cloud' ? '→' : '←', JSON.stringify(frame)].join(' '),
      ),
    )
    show(
      'requests',
      latestFirst(now.requests, ({ at, status, method, path, body }) =>
        [time(at), status ?? '…', method, path, JSON.stringify(body)].join(' '),
      ),
    )
  }

  /** An address gets the members of the chosen fault, an order gets the fault for its files. */
  function fieldsOf(form: HTMLFormElement, submitter: HTMLElement | null) {
    // Passing the submitter includes the name and value of the pressed button. Empty fields are
    // dropped, so the cloud sees them as not given.
    const given = new FormData(form, submitter) as unknown as Iterable<[string, string]>
    const { how, once, ...fields } = Object.fromEntries([...given].filter(([, text]) => text))
    const fault: Fault = how ? JSON.parse(how) : {}
    if (!form.action.endsWith('/order')) {
      for (const [name, value] of Object.entries(fault)) {
        // A chosen {"status":500} becomes the field status=500; strings go without the quotes that
        // JSON would add.
        fields[name] = typeof value === 'string' ? value : JSON.stringify(value)
      }
    } else if (how) fields.delivery = JSON.stringify(once ? { ...fault, times: 1 } : fault)
    return new URLSearchParams(fields)
  }

  document.addEventListener('submit', async (event) => {
    event.preventDefault()
    const form = event.target as HTMLFormElement
    // Only buttons that bring their own address have this attribute, as those in the table of
    // orders do; the fields of the form are then left out.
    const ready = event.submitter?.getAttribute('formaction')
    const body = ready ? '' : fieldsOf(form, event.submitter)
    const reply = await fetch(ready ?? form.action, { method: 'POST', body })
    const result = await reply.json()
    show(
      'outcome',
      `${time(new Date().toISOString())} ${result.error ?? JSON.stringify(result).slice(0, 300)}`,
    )
    await refresh()
  })

  const example = element<HTMLSelectElement>('example')
  const useExample = () => {
    element<HTMLTextAreaElement>('frame').value = example.value
  }
  example.addEventListener('change', useExample)
  // Fills the field at the start too, as no change event comes for the option that is selected
  // first.
  useExample()

  // The next round is set only after this one has ended, so slow replies do not pile up. The catch
  // stands before the then, which keeps the rounds going after a failure and lets the page recover
  // when the cloud is back.
  const again = () =>
    refresh()
      .catch(() => show('link', 'The cloud has stopped.'))
      .then(() => setTimeout(again, 1000))
  void again()
}
