/*
 * Publishes a made-up release: it builds the installer package in memory, hashes it, and stores
 * both a history entry and the current manifest in the shop. The shop holds one manifest at a
 * time, so an offer for one channel displaces that of the other. The package is not stored, but
 * can be built again from the installer text, version and size.
 */
import { createHash } from 'node:crypto'
import type { Manifest, Release, Shop } from './shop'
import { nextId } from './shop-queries'

export interface ReleaseOffer {
  version?: string
  channel?: 'production' | 'test'
  /** bytes of the installer package */
  size?: number
  checksum?: 'right' | 'wrong' | 'none'
  /** the older form of the manifest names its one package directly */
  form?: 'packages' | 'flat'
  /** Markdown */
  notes?: string
  /** more members of the manifest, or other ones */
  manifest?: Record<string, unknown>
}

const MEGABYTE = 1_000_000

/** Offers a release to the terminals of its channel; its package waits under `/uploads`. */
export function offerRelease(shop: Shop, url: string, offer: ReleaseOffer): Manifest {
  const {
    channel = 'production',
    size = 5 * MEGABYTE,
    checksum = 'right',
    form = 'packages',
  } = offer
  const { version = channel === 'test' ? '1.6.0-beta.1' : '1.6.0' } = offer
  const notes = offer.notes ?? `## ${version}\n\n- 打印队列更稳定\n- 修复若干问题`
  const published_at = new Date().toISOString()
  const address = `${url}/uploads/self_print/v${version}/setup.exe`
  // The hash covers exactly the bytes built here. A `right` checksum holds only while the package
  // is rebuilt from the same installer text, version and size.
  const hash = hashes[checksum](installerPackage(shop, { version, size }))

  // Ids are collected before the filter below, so a version offered again gets a fresh id: after
  // 3, 2, 1 the first offer gets 4, a repeat 5.
  const used = shop.releases.map(({ id }) => id)
  shop.releases = [
    { id: nextId(used, 1), version, channel, size, published_at, release_notes: notes },
    ...shop.releases.filter((known) => known.version !== version),
  ]
  // The caller's members come last and override any other, but they do not reach the history entry
  // above.
  shop.release = {
    version,
    channel,
    project_id: 'self_print',
    releaseDate: published_at,
    releaseNotes: notes,
    forceUpdate: false,
    minRequiredVersion: null,
    ...(form === 'flat'
      ? { updateType: 'cold', downloadUrl: address, checksum: hash, size }
      : { packages: { cold: { url: address, hash, size, fromVersions: ['*'] } } }),
    ...offer.manifest,
  }
  return shop.release
}

const sha256 = (bytes: string | Uint8Array) => createHash('sha256').update(bytes).digest('hex')

const hashes = {
  right: (bytes: Uint8Array) => `sha256:${sha256(bytes)}`,
  // Well formed, but the hash of other bytes, so that only a real comparison can tell.
  wrong: () => `sha256:${sha256('another package')}`,
  none: () => undefined,
}

/** The installer's program, filled up to its size with what the system never reads. */
export function installerPackage({ installer }: Shop, release: { version: string; size: number }) {
  // Length is counted in bytes, after the version is filled in. 26 bytes with a size of 70,000 get
  // 69,974 zero bytes; a program longer than the size is not cut.
  const program = Buffer.from(installer.replaceAll('{version}', release.version))
  return Buffer.concat([program, Buffer.alloc(Math.max(0, release.size - program.length))])
}

/**
 * Newest first, as the history is kept; each call builds a new list, so no two shops share one.
 */
export const pastReleases = (): Release[] => [
  {
    id: 3,
    version: '1.5.6',
    channel: 'production',
    size: 5 * MEGABYTE,
    published_at: '2024-05-20T02:00:00.000Z',
    release_notes: '## 1.5.6\n\n- 断网重连后自动补收订单\n- 优化照片打印',
  },
  {
    id: 2,
    version: '1.5.5',
    channel: 'production',
    size: 5 * MEGABYTE,
    published_at: '2024-04-11T02:00:00.000Z',
    release_notes: '## 1.5.5\n\n1. 新增**操作日志**\n2. 修复双面打印',
  },
  {
    id: 1,
    version: '1.5.5-rc.1',
    channel: 'test',
    size: 5 * MEGABYTE,
    published_at: '2024-04-02T02:00:00.000Z',
    release_notes: '测试版',
  },
]
