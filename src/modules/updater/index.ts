import path from 'node:path'
import { app, type BrowserWindow } from 'electron'
import { getEffectiveVersion } from '../../main/settings/version'
import { attachMethods } from '../../shared/attach-methods'
import type { MainEvents } from '../../shared/bridge/events'
import { type AppEnv, resolveAppEnv } from '../../shared/environment'
import type {
  ColdUpdateInfo,
  DownloadProgress,
  UpdateManifest,
  UpdateState,
} from '../../shared/records/update'
import { getUpdateChannel, type UpdateChannel } from '../../shared/release-version'
import {
  DEFAULT_CHECK_INTERVAL,
  NO_PROGRESS,
  PLATFORM_URL,
  PROJECT_ID,
  UPDATE_STATE,
} from './constants'
import { groups, type UpdaterMethods } from './groups'
import type { DownloadRequest, OfferEvent, UpdatePackage } from './types'

export interface UpdateCheckerOptions {
  platformUrl?: string
  projectId?: string
  deviceId?: string
  checkInterval?: number
  mainWindow?: BrowserWindow | null
  currentVersion?: string
  appEnv?: AppEnv
}

const inUserData = (name: string) => path.join(app.getPath('userData'), name)

/**
 * Finds new releases, downloads and installs them. A release is always a complete installer. One a main
 * window; its methods stand in this folder, one file a concern.
 */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the groups bring what the interface declares
export class UpdateChecker {
  readonly platformUrl: string
  readonly projectId: string
  deviceId: string
  /** absent until the page tells them */
  terminalId?: string
  storeId?: string
  readonly mainWindow: BrowserWindow | null
  currentVersion: string
  /** follows from the first version, also when `currentVersion` changes */
  readonly channel: UpdateChannel

  readonly updateMarkPath = inUserData('update-mark.json')
  readonly checkStatePath = inUserData('update-check-state.json')
  readonly rollbackPath = inUserData('update-rollback.json')

  checkInterval: number
  /** checks in a row that found no release */
  _consecutiveNoUpdates = 0
  lastCheckError: string | null = null
  /** Between `start` and `stop`; without it no timer is armed. */
  _isScheduled = false
  timer: NodeJS.Timeout | null = null
  delayTimer: NodeJS.Timeout | null = null

  /** the page listens */
  _rendererReady = false
  /** until then the latest event of each kind, oldest first */
  readonly _pendingEvents = new Map<OfferEvent, MainEvents[OfferEvent]>()

  state: UpdateState = UPDATE_STATE.IDLE
  /** the release on offer and its package */
  pendingManifest: UpdateManifest | null = null
  selectedPackage: UpdatePackage | null = null
  /** kept for a retry */
  _lastDownloadRequest: DownloadRequest | null = null
  /** a download runs; no other may begin, and checks are skipped */
  downloading = false
  /** replaced as a whole, never changed in place */
  downloadProgress: DownloadProgress = NO_PROGRESS
  /** when the download began; every receipt of this update carries it */
  _updateStartedAt: string | null = null
  /** an installation was asked for and is not decided yet */
  _isInstalling = false
  /** the installer that waits to be run */
  coldUpdateInfo: ColdUpdateInfo | null = null

  constructor(options: UpdateCheckerOptions = {}) {
    this.platformUrl = options.platformUrl ?? PLATFORM_URL
    this.projectId = options.projectId ?? PROJECT_ID
    this.deviceId = options.deviceId ?? ''
    this.checkInterval = options.checkInterval ?? DEFAULT_CHECK_INTERVAL
    this.mainWindow = options.mainWindow ?? null
    this.currentVersion = options.currentVersion ?? getEffectiveVersion()
    this.channel = findChannel(this.currentVersion, options.appEnv ?? resolveAppEnv())
  }

  setDeviceId(id: string): void {
    this.deviceId = id
  }

  setTerminalId(id: string): void {
    this.terminalId = id
  }

  setStoreId(id: string): void {
    this.storeId = id
  }

  getCurrentVersion(): string {
    return this.currentVersion
  }

  getState(): UpdateState {
    return this.state
  }

  getDownloadProgress(): DownloadProgress {
    return this.downloadProgress
  }
}

export interface UpdateChecker extends UpdaterMethods {}
attachMethods(UpdateChecker, ...groups)

/** A version that does not parse finds no release; the program runs on with it. */
function findChannel(version: string, env: AppEnv): UpdateChannel {
  try {
    return getUpdateChannel(version, env)
  } catch (error) {
    console.error('[Updater] The version has no channel:', (error as Error).message)
    return 'production'
  }
}
