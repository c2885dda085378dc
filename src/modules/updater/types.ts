import type { MainEvents } from '../../shared/bridge/events'
import type { ColdPackage, UpdateManifest } from '../../shared/records/update'

/** The package of a release that fits the running version. */
export interface UpdatePackage extends ColdPackage {
  type: 'cold'
  url: string
  /** the installer's name in the download folder, whatever the address calls it */
  fileName: string
}

export interface DownloadRequest {
  manifest: UpdateManifest
  pkg: UpdatePackage | null
}

/** The events that wait until the page listens; each gets the checker's `channel`. */
export type OfferEvent =
  | 'update-available'
  | 'update-mark-shown'
  | 'update-cold-ready'
  | 'update-downloading'
  | 'update-download-failed'

export type OfferNews = {
  [Event in OfferEvent]: [event: Event, payload: Omit<MainEvents[Event], 'channel'>]
}[OfferEvent]

/** What an entry of the update trace is about. */
export type UpdateScene =
  | 'restore_ready'
  | `check_${'found' | 'failed'}`
  | `download_${'start' | 'ready' | 'failed'}`
  | `apply_${'start' | 'reject' | 'launched' | 'failed'}`
  | `installer_${'spawned' | 'error' | 'exit_zero' | 'exit_early'}`
  | 'app_quit_for_install'
  | 'app_quit_after_installer_zero'
  | `upgrade_${'confirmed' | 'not_applied' | 'pending' | 'discarded'}`
