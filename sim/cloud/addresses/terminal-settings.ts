/*
 * Changes what the cloud keeps of a terminal, releases a terminal from its store and hands out the
 * address of a store's admin site. Saving and the operator's unbind go through `ofOperator`, which
 * wants a token, checks the body and finds the terminal before it runs the act it was given. The
 * tables of rules serve twice, to check the body and to name the fields that are written.
 */
import deployment from '../../../deployment.json'
import { anyText, count, oneOf, optional, type Rule, record, text } from '../forms'
import { loggedOut, malformed, ok, type Reply, refused } from '../replies'
import type { Terminal } from '../shop'
import { storeInfo } from '../shop-queries'
import { terminalOf, unbind } from '../terminals'
import type { Addresses, Call } from '.'

const flag = oneOf(true, false)
/**
 * Both ends are allowed and so are fractions, but a number sent as a string is not.
 */
const hours: Rule = (value) =>
  typeof value === 'number' && value >= 0 && value <= 999 ? undefined : 'must be 0 to 999'

const switches: Record<string, Rule> = {
  auto_start: flag,
  is_dark: flag,
  minimize_to_tray: flag,
  check_update_on_startup: flag,
  is_voice: flag,
  auto_retry_failed: hours,
  close_password: anyText,
}
/**
 * A body with an `alias` key is checked and saved by this table alone; file settings sent along
 * with it are not written.
 */
const alias: Record<string, Rule> = { alias: anyText }
const files: Record<string, Rule> = {
  auto_print_dir: anyText,
  temp_download_dir: anyText,
  save_days: count,
  save_log_days: count,
}

/** What an operator sets at a terminal and the cloud keeps for it. */
export const terminalSettings: Addresses = {
  'POST /print/file-config/save-config': (call) => save(call, 'alias' in call.body ? alias : files),

  /** one of them a call */
  'POST /print/file-config/save-switch-config': (call) => {
    // Other keys, such as device_unique_id, are filtered out first. With is_dark alone, `field` is
    // 'is_dark' and `more` is empty; a second switch lands in `more` and the call is turned down.
    const [field = '', ...more] = Object.keys(call.body).filter((name) => name in switches)
    if (!field || more.length) return malformed('one switch must be named')
    return save(call, { [field]: switches[field] as Rule })
  },

  'POST /print/terminal-unbind/app-unbind': (call) =>
    ofOperator(call, {}, ({ device_unique_id }) => unbind(call.shop, device_unique_id)),

  /** asked by a terminal that is started over, before anybody has logged in */
  'POST /print/terminal-unbind/reinstall-unbind': ({ shop, body }) => {
    const wrong = record({ device_unique_id: text, tenant_id: count, store_id: count })(body)
    if (wrong) return malformed(wrong)
    const terminal = terminalOf(shop, String(body.device_unique_id))
    // An unknown terminal gives undefined here, so it gets the same 404 as one that is bound to
    // another store.
    if (terminal?.store_id !== body.store_id) return refused('终端未绑定该门店', { code: 404 })
    unbind(shop, String(body.device_unique_id))
    return ok()
  },

  'POST /user/user/get-admin-domain': ({ shop, token, body }) => {
    const session = shop.sessions.find((known) => known.token === token)
    const account = shop.accounts.find(({ username }) => username === session?.username)
    if (!account) return loggedOut()
    const wrong = record({ store_id: optional((id) => text(String(id))) })(body)
    if (wrong) return malformed(wrong)
    // Without a store_id in the body, the store of the account that is logged in is taken.
    const { store_id } = storeInfo(shop, Number(body.store_id ?? account.store_id))
    const domain = `${deployment.environments.prod.storeSite}/s${store_id}`
    return ok({ domain, autoLoginUrl: `${domain}/login?key=${account.id}` })
  },
}

const save = (call: Call, fields: Record<string, Rule>) =>
  ofOperator(call, fields, (terminal) => {
    // The loop runs over the rules and not over the body, so keys that no rule covers never reach
    // the terminal.
    for (const name of Object.keys(fields)) {
      const value = call.body[name]
      // Its flags come back as numbers.
      Object.assign(terminal, { [name]: typeof value === 'boolean' ? Number(value) : value })
    }
  })

function ofOperator(
  { shop, token, body }: Call,
  fields: Record<string, Rule>,
  act: (terminal: Terminal) => void,
): Reply {
  if (!token) return loggedOut()
  const wrong = record({ device_unique_id: text, ...fields })(body)
  if (wrong) return malformed(wrong)
  const terminal = terminalOf(shop, String(body.device_unique_id))
  if (!terminal) return refused('终端记录不存在', { code: 404 })
  act(terminal)
  return ok()
}
