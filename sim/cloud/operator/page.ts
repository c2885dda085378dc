/*
 * Builds the operator page as one string of HTML. The forms are put together once, when the module
 * loads, from the lists of samples, files, faults and example frames; only the links differ from
 * one call of `operatorPage` to the next. Forms and command buttons point to addresses under
 * `/_control`. `operate` is put into the page as its source text and runs in the browser, so it
 * can't use imports or variables from outside its own body.
 */
import type { Fault } from '../faults'
import { orderActions } from '../link/notices'
import { type OrderFile, orderFiles } from '../order-files/kinds'
import { sampleList } from '../orders/samples'
import { page } from '../page'
import { operate } from './browser'
import { frameExamples } from './frame-examples'

/**
 * The key is the label in the select, the value is what the option carries as JSON: "cut in the
 * middle" stands for `{"transfer":"cut"}`. An entry added here turns up both in the order form and
 * in the form that breaks an address. The page's test picks an entry by its label.
 */
const faults: Record<string, Fault> = {
  'error 500': { status: 500 },
  'not found (404)': { status: 404 },
  'refuses politely': { body: { success: false, code: 500, message: '系统繁忙' } },
  'logged out (401)': { status: 401 },
  'no answer': { hang: true },
  '5 s late': { delay: 5000 },
  garbage: { garbage: true },
  'sent elsewhere (302)': { redirect: '/site/manual' },
  'body trickles in': { transfer: 'slow' },
  'cut in the middle': { transfer: 'cut' },
  'stalls in the middle': { transfer: 'stalled' },
  'shorter than announced': { transfer: 'too-short' },
  'longer than announced': { transfer: 'too-long' },
  'without a length': { transfer: 'no-length' },
}

/**
 * Turns `&`, `<` and `"` into numeric references, such as `&#34;` for a quote. It does so in one
 * pass, so the `&` of a new reference is not escaped again. An apostrophe stays as it is, so an
 * attribute filled with this has to stand in double quotes.
 */
const escaped = (text: string) => text.replace(/[&<"]/g, (sign) => `&#${sign.charCodeAt(0)};`)

/**
 * Takes the value first, then the label. The closing tag may be left out, since HTML ends an
 * option at the next one or at the end of the select; that is also why a fixed option can simply
 * stand in front of the result.
 */
const options = (choices: [value: string, label: string][]) =>
  choices.map(([value, label]) => `<option value="${escaped(value)}">${escaped(label)}`).join('')

/**
 * Escapes the label but not the attributes, so the caller has to escape whatever it puts there.
 * `command` does: the `&` in `cut?code=1001&reason=restart` becomes `&#38;`, which the browser
 * reads back as `&`.
 */
const button = (label: string, attributes: string) =>
  `<button ${attributes}>${escaped(label)}</button>`

/** A button for a command that needs no field. */
const command = (label: string, address: string) =>
  button(label, `formaction="/_control/${escaped(address)}"`)

/**
 * Entries come as label and fault, options want the value first, hence the swap. The quotes in the
 * JSON are escaped by `options`.
 */
const faultOptions = options(
  Object.entries(faults).map(([label, fault]) => [JSON.stringify(fault), label]),
)

/**
 * Called twice, once for the usual samples and once for the odd ones, so each sample gets its
 * button in exactly one of the two groups. `kind` goes into the attribute unescaped and must
 * therefore contain no quote.
 */
const sampleButtons = (odd: boolean) =>
  sampleList
    .filter(({ isOdd }) => isOdd === odd)
    .map(({ kind, title }) => button(title, `name="kind" value="${kind}"`))
    .join(' ')

/**
 * Stands in the same form as the sample buttons, but under the name `file` instead of `kind`,
 * which tells the two sorts of click apart. A new entry in `orderFiles` gets its button without a
 * change here.
 */
const fileButtons = Object.entries<OrderFile>(orderFiles)
  .map(([file, { title }]) => button(title, `name="file" value="${file}"`))
  .join(' ')

const perSheet = options(['1', '2', '3', '4', '6', '8', '9'].map((pages) => [pages, pages]))

/**
 * Fields in a folded `details` still belong to the form, so what was filled in there counts for
 * later clicks too. An empty value in a select means no change. "The first time only" is ticked at
 * the start, so a fault chosen here is used up after one request. The table starts empty and
 * carries `orderActions` as JSON in an attribute, where the script can read it.
 */
const orders = `
<form action="/_control/order"><fieldset><legend>Send an order</legend>
  <p>${sampleButtons(false)}</p>
  <details><summary>With a file that is …</summary><p>${fileButtons}</p></details>
  <details><summary>In an odd form</summary><p>${sampleButtons(true)}</p></details>
  <details><summary>Change something about the next ones</summary><p>
    <label>Copies <input name="copies" type="number" min="1"></label>
    <label>Pages <input name="pages" type="number" min="1"></label>
    <label>Pages a sheet <select name="perSheet"><option value="">as usual${perSheet}</select></label>
    <label>Printer <select name="printer" id="printers"><option value="">the one that suits</select></label>
    <label>How many orders <input name="times" type="number" min="1" value="1"></label>
    <label>Its files <select name="how"><option value="">arrive well${faultOptions}</select></label>
    <label><input type="checkbox" name="once" checked> the first time only</label>
  </p></details>
</fieldset></form>

<form action="/_control/change"><fieldset><legend>What becomes of an order</legend>
  <table id="orders" data-actions="${escaped(JSON.stringify(orderActions))}"></table>
</fieldset></form>`

const link = `
<form action="/_control/push"><fieldset><legend>Order link</legend>
  <p>${[
    command('Cut it', 'cut'),
    command('Close it (1001)', 'cut?code=1001&reason=restart'),
    command(
      'Break off in the middle of the next order',
      'answer?path=/ws/new_print_order&transfer=cut&times=1',
    ),
    command('Last heartbeat check', 'heartbeat'),
  ].join(' ')}</p>
  <p>${[
    command('Refuse new links', 'answer?path=/ws&status=503'),
    command('Leave new links without answer', 'answer?path=/ws&hang=true'),
    command('Accept links again', 'answer?path=/ws'),
    command('Fall silent on the link', 'answer?path=/ws/*&hang=true'),
    command('Speak again', 'answer?path=/ws/*'),
  ].join(' ')}</p>
  <p><label>Any frame <select id="example">${options(
    frameExamples.map((frame) => [JSON.stringify(frame), frame.type]),
  )}</select></label></p>
  <p><textarea name="frame" id="frame" aria-label="Frame" rows="3"></textarea></p>
  <button>Push</button>
</fieldset></form>`

/**
 * The first option of a select is its default, so the order matters: "How" starts with a fault and
 * has "well again" last, while mode 2 comes first among the hours. The page's test relies on that
 * mode, on the 18:00 and on the form for the hours standing before the other one with a "Set". The
 * list of addresses only suggests; any path can be typed.
 */
const services = `
<form action="/_control/answer"><fieldset><legend>Shop and services</legend>
  <p>${[
    command('Close the shop for orders', 'shop?is_open=false&reason=盘点'),
    command('Open it', 'shop?is_open=true'),
    command('Forget every token', 'logout'),
  ].join(' ')}</p>
  <p>
    <label>Break the address <input name="path" list="addresses" value="/print/*" size="36"></label>
    <label>How <select name="how">${faultOptions}<option value="">well again</select></label>
    <label>Times <input name="times" type="number" min="1"></label>
    <button>Apply</button>
  </p>
  <datalist id="addresses">${options(
    [
      '/*',
      '/auth/auto-auth/refresh',
      '/print/*',
      '/order/order-item/update-status',
      '/order/order/order-abandon-batch',
      '/files/*',
      '/api/*',
      '/uploads/*',
    ].map((path) => [path, path]),
  )}</datalist>
  <p>Broken now: <code id="faults">none</code></p>
</fieldset></form>

<form action="/_control/hours"><fieldset><legend>When the shop takes orders</legend>
  <p>
    <label>Mode <select name="mode">${options([
      ['2', 'in its hours'],
      ['1', 'all day'],
      ['3', 'paused'],
    ])}</select></label>
    <label>From <input name="start" type="time" value="09:00"></label>
    <label>To <input name="end" type="time" value="18:00"></label>
    <label>Why <input name="reason"></label>
    <button>Set</button>
  </p>
</fieldset></form>

<form action="/_control/opening"><fieldset><legend>First run, and new stores</legend>
  <p>${command('Release the terminal: its next start is a first one', 'release-terminal')}</p>
  <p>Phones of merchants; any other one is a newcomer's:</p><pre id="phones"></pre>
  <p>
    <label>A new store takes <input name="takes" type="number" min="0" value="5000" style="width: 6rem"> ms</label>
    <label>Its password <input name="password" size="10" placeholder="the initial one"></label>
    <button>Set</button>
  </p>
</fieldset></form>

<form action="/_control/release"><fieldset><legend>Offer a release</legend>
  <p>
    <label>Version <input name="version" size="12" placeholder="1.6.0"></label>
    <label>Channel <select name="channel"><option>production<option>test</select></label>
    <label>Bytes <input name="size" type="number" min="0" value="5000000" style="width: 8rem"></label>
    <label>Checksum <select name="checksum"><option>right<option>wrong<option>none</select></label>
    <label>Manifest <select name="form"><option>packages<option>flat</select></label>
  </p>
  <button>Offer</button> ${command('Withdraw it', 'withdraw-release')}
  <p>On offer: <code id="release">none</code></p>
</fieldset></form>`

/** Forms for the addresses under /_control, and what happened last. */
export const operatorPage = (links: Readonly<Record<string, string>>) =>
  page(
    '模拟云端',
    `<style>
  fieldset p { margin: .5rem 0 } fieldset button { margin: .15rem 0 } summary { cursor: pointer }
  textarea { width: 100%; font: .85rem monospace }
  table { border-collapse: collapse; font-size: .9rem } td { padding: .3rem .8rem .3rem 0; white-space: pre-line; vertical-align: top }
  #outcome { position: sticky; top: 0; background: Canvas }
</style>
<h1>模拟云端 · Simulated cloud</h1>
<p id="link" role="status"></p>
<p id="account"></p>
<p id="sms" role="status"></p>
${Object.entries(links)
  .map(([name, address]) => `<p><a href="${escaped(address)}">${escaped(name)}</a></p>`)
  .join('')}
<p id="outcome" role="alert"></p>
${orders}${link}${services}
<h2>Refused, lost and strange</h2><pre id="notes"></pre>
<h2>Last frames</h2><pre id="frames"></pre>
<h2>Last requests</h2><pre id="requests"></pre>
<script>(${operate})()</script>`,
  )
