/** The full-update package of a release. */
export interface ColdPackage {
  url?: string
  hash?: string
  size?: number
  fromVersions?: string[]
}

/** One release as the release platform describes it. */
export interface UpdateManifest {
  version: string
  channel?: string
  project_id?: string
  platform?: string
  arch?: string
  minRequiredVersion?: string | null
  min_required_version?: string | null
  updateType?: string
  packages?: { cold?: ColdPackage }
  downloadUrl?: string
  url?: string
  checksum?: string
  size?: number
  needRestart?: boolean
  fileName?: string
  releaseDate?: string
  release_date?: string
  releaseNotes?: string
  description?: string
  forceUpdate?: boolean
  markedAt?: string
}

/** A downloaded installer that waits to be run. */
export interface ColdUpdateInfo extends UpdateManifest {
  filePath: string
  fromVersion: string
}

export type UpdateState =
  'idle' | 'ready' | 'downloading' | 'ready-to-apply' | 'applying' | 'completed' | 'failed'

export interface DownloadProgress {
  /** whole percent; 0 while the size is unknown */
  percent: number
  transferred: number
  total: number
  /** bytes a second */
  speed: number
}

/** A release in the release platform's history. */
export interface PublishedRelease {
  id?: number | string
  version: string
  published_at?: string | null
  /** Markdown */
  release_notes?: string
  channel?: string
}
