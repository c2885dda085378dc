/*
 * Plays the release platform: tells a terminal whether there is an update, takes its report on
 * installing one, lists versions and hands out the packages. The update check looks at the single
 * shop.release, while the version lists and downloads use shop.releases. Both lists go through
 * history, which validates the query and filters by channel.
 */
import { anyText, count, id, isoTime, oneOf, optional, orNull, record, text } from '../forms'
import { installerPackage } from '../releases'
import { json, malformed, refused, reply } from '../replies'
import type { Addresses, Call } from '.'

const program = {
  project_id: oneOf('self_print'),
  channel: oneOf('production', 'test'),
  platform: text,
  arch: text,
}
const check = record({ ...program, current_version: text, device_unique_id: text })
/**
 * The version lists spell the field currentVersion, the update check current_version, hence two
 * rules.
 */
const query = record({ ...program, currentVersion: text })

const receipt = {
  device_unique_id: text,
  terminal_id: orNull(id),
  from_version: text,
  to_version: text,
  update_type: oneOf('cold'),
  status: oneOf(0, 1, 2),
  error_message: anyText,
  started_at: isoTime,
}
/**
 * A report of a begun update must not carry a completion time.
 */
const begun = record({ ...receipt, completed_at: oneOf(undefined) })
const ended = record({ ...receipt, completed_at: isoTime })

export const release: Addresses = {
  'GET /api/platform/update/check': ({ shop: { release }, query }) => {
    const wrong = check(query)
    if (wrong) return malformed(wrong)
    // Any different version on the same channel is news, not only a higher one: 1.2.0 is offered
    // to a terminal on 1.3.0. Without a release the channels differ, so there is no update.
    const news = release?.channel === query.channel && release?.version !== query.current_version
    // The release is spread last, so a platform or arch of its own wins over the one asked for.
    const manifest = { platform: query.platform, arch: query.arch, ...release }
    const data = news ? { hasUpdate: true, manifest } : { hasUpdate: false }
    return json(200, { code: 200, message: 'ok', data })
  },

  'POST /api/platform/update/report': ({ body }) => {
    // Status 0 is checked as begun; 1 and 2 need completed_at.
    const wrong = (body.status === 0 ? begun : ended)(body)
    return wrong ? malformed(wrong) : json(200, { code: 200, message: 'ok' })
  },

  'GET /api/updates/versions': (call) => {
    // Query values arrive as text, so the limit is turned into a number before the rule sees it.
    const wrong = record({ limit: optional((limit) => count(Number(limit))) })(call.query)
    if (wrong) return malformed(wrong)
    return history(call, (items) => ({ items: items.slice(0, Number(call.query.limit ?? 20)) }))
  },

  'GET /api/updates/versions/latest': (call) => history(call, ([latest]) => latest ?? null),

  /** Packages lie in the folder of their version, under any name. */
  'GET /uploads/self_print/*': ({ shop, path }) => {
    // A path with /v1.4.0/setup.exe gives 1.4.0; a path without such a folder finds no release and
    // ends in the 404.
    const version = /\/v([^/]+)/.exec(path)?.[1]
    const release = shop.releases.find((known) => known.version === version)
    if (!release) return refused('文件不存在', { status: 404, code: 404 })
    return reply(200, 'application/octet-stream', installerPackage(shop, release))
  },
}

function history(
  { shop, query: asked }: Call,
  answer: (releases: Call['shop']['releases']) => unknown,
) {
  const wrong = query(asked)
  if (wrong) return malformed(wrong)
  // Keeps the order of shop.releases, so the first entry of the channel is what the latest address
  // tells.
  const releases = shop.releases.filter(({ channel }) => channel === asked.channel)
  return json(200, { success: true, data: answer(releases) })
}
