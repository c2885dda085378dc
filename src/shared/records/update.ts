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
