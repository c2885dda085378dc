/*
 * Asks the release platform for published releases and builds the address of its announcements.
 * One query, made afresh from the running version, describes the terminal in all of these
 * addresses. Requests go through fetchPlatformApi, which throws on text that is not JSON. The two
 * exported lookups turn such a failure into an unsuccessful result instead of rejecting, so a
 * caller has to look at success.
 */
import { getEffectiveVersion } from '../../main/settings/version'
import { isRecord } from '../../shared/checked-values'
import { getDeployment } from '../../shared/deployment'
import { resolveAppEnv } from '../../shared/environment'
import type { PublishedRelease } from '../../shared/records/update'
import { getUpdateChannel } from '../../shared/release-version'
import { PROJECT_ID } from './constants'
import { askPlatform } from './platform-client'

const PATIENCE = { ms: 10_000, text: '发布平台请求超时' }
const DEFAULT_LIMIT = 20
const MAX_LIMIT = 100

/** How this terminal describes itself to the pages and lists of the release platform. */
function releaseQuery() {
  const currentVersion = getEffectiveVersion()
  return new URLSearchParams({
    project_id: PROJECT_ID,
    channel: channelOf(currentVersion),
    currentVersion,
    platform: process.platform === 'win32' ? 'windows' : process.platform,
    arch: process.arch,
  })
}

function channelOf(version: string) {
  try {
    return getUpdateChannel(version, resolveAppEnv())
  } catch (error) {
    console.warn('[Updater] The version has no channel:', (error as Error).message)
    // A version without a channel still gives a usable query. This matters for
    // announcementsAddress, which has no catch of its own.
    return 'production'
  }
}

export const announcementsAddress = () =>
  `${getDeployment().releasePlatform}/site/public-announcements?${releaseQuery()}`

/** The answer's JSON, whatever its status. */
export async function fetchPlatformApi(url: string, timeout = PATIENCE.ms): Promise<unknown> {
  // Only the time is replaced; the text of PATIENCE stays, whatever the timeout.
  const { text } = await askPlatform(url, { patience: { ...PATIENCE, ms: timeout } })
  try {
    return JSON.parse(text)
  } catch {
    throw new Error(`发布平台返回非 JSON: ${text.slice(0, 200)}`)
  }
}

export async function listReleases(limit?: unknown) {
  try {
    const query = releaseQuery()
    // A truncated value of 0 or NaN is falsy and becomes 20, so 0, 0.5 and a missing limit all ask
    // for 20. The next line clamps the rest: -3 becomes 1 and 500 becomes 100.
    const wanted = Math.trunc(Number(limit)) || DEFAULT_LIMIT
    query.set('limit', String(Math.min(Math.max(wanted, 1), MAX_LIMIT)))
    const url = `${getDeployment().releasePlatform}/api/updates/versions?${query}`
    const answer = await fetchPlatformApi(url)
    const data = isRecord(answer) && answer.success === true && answer.data
    if (!isRecord(data) || !Array.isArray(data.items)) throw new Error('版本列表响应格式错误')
    const items = data.items as PublishedRelease[]
    return { success: true, data: { ...data, items, channel: query.get('channel') ?? '' } }
  } catch (error) {
    console.warn('[Updater] The releases are not listed:', (error as Error).message)
    return { success: false, data: { items: [] } }
  }
}

export async function findLatestRelease() {
  try {
    const url = `${getDeployment().releasePlatform}/api/updates/versions/latest?${releaseQuery()}`
    const answer = await fetchPlatformApi(url)
    // An answer without success ends like a failed request, with false and null, but leaves no
    // warning in the console.
    const isSound = isRecord(answer) && answer.success === true
    return { success: isSound, data: isSound ? (answer.data as PublishedRelease) : null }
  } catch (error) {
    console.warn('[Updater] The latest release is unknown:', (error as Error).message)
    return { success: false, data: null }
  }
}
