import { page } from './page'

/** Forms for the addresses under /_control, and what happened last. */
export const operatorPage = page(
  '模拟云端',
  `<h1>模拟云端 · Simulated cloud</h1>
<p id="link" role="status"></p>
<p id="account"></p>

<form action="/_control/order"><fieldset><legend>Send an order</legend>
  <label>Kind <select name="kind"><option value="document">document<option value="photo">photo</select></label>
  <label>Copies <input name="copies" type="number" min="1" value="1"></label>
  <label>Pages <input name="pages" type="number" min="1" value="2"></label>
  <button>Send</button>
</fieldset></form>

<form action="/_control/push"><fieldset><legend>Push a frame</legend>
  <input name="frame" aria-label="Frame" size="60" value='{"type":"store_status_change","is_open":false,"reason":"盘点"}'>
  <button>Push</button>
</fieldset></form>

<form action="/_control/answer"><fieldset><legend>Break an address</legend>
  <label>Path <input name="path" value="/print/*" size="36"></label>
  <label>How <select name="how">
    <option value="status=500">error 500<option value="delay=5000">5 s late
    <option value="hang=true">no answer<option value="garbage=true">garbage<option value="">well again
  </select></label>
  <button>Apply</button>
  <p>The order link is the address /ws. Broken now: <code id="faults">none</code></p>
</fieldset></form>

<form action="/_control/cut"><fieldset><legend>Order link</legend><button>Cut the link</button></fieldset></form>
<p id="outcome" role="alert"></p>

<h2>Last frames</h2><pre id="frames"></pre>
<h2>Last requests</h2><pre id="requests"></pre>

<script>
  const show = (id, text) => { document.getElementById(id).textContent = text }
  const lines = (entries, line) => entries.reverse().map(line).join('\\n')
  const time = ({ at }) => new Date(at).toLocaleTimeString()

  async function refresh() {
    const now = await fetch('/_control/status').then((reply) => reply.json())
    show('link', now.linked.length ? 'Linked: ' + now.linked.join(', ') : 'No terminal is linked. What you send waits for it.')
    show('account', 'Login at the terminal: ' + now.accounts.map((one) => one.username + ' / ' + one.password).join(', '))
    show('faults', Object.entries(now.faults).map(([path, fault]) => path + ' ' + JSON.stringify(fault)).join(', ') || 'none')
    show('frames', lines(now.frames, (entry) =>
      time(entry) + (entry.from === 'cloud' ? ' → ' : ' ← ') + JSON.stringify(entry.frame)))
    show('requests', lines(now.requests, (entry) =>
      [time(entry), entry.status ?? '…', entry.method, entry.path, JSON.stringify(entry.body)].join(' ')))
  }

  document.addEventListener('submit', async (event) => {
    event.preventDefault()
    const fields = new URLSearchParams(new FormData(event.target))
    for (const [name, value] of new URLSearchParams(fields.get('how') ?? '')) fields.set(name, value)
    fields.delete('how')
    const reply = await fetch(event.target.action, { method: 'POST', body: fields })
    show('outcome', reply.ok ? 'Done, ' + new Date().toLocaleTimeString() : (await reply.json()).error)
    await refresh()
  })

  const again = () => refresh().catch(() => show('link', 'The cloud has stopped.')).then(() => setTimeout(again, 1000))
  again()
</script>`,
)
