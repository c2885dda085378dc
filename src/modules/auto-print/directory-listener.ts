import os from 'node:os'
import path from 'node:path'
import { LOG_ACTIONS } from '../base/log-actions'
import { logError } from '../base/log-helpers'
import {
  type CleanerFolders,
  folderIn,
  keepCleanerFolders,
  readCleanerFolders,
} from './cleaner-folders'
import { getDefaultDownloadDir } from './download-dir'
import { FileSweep } from './file-sweep'
import { cleanupOldRecords } from './record-ageing'

const HOUR = 60 * 60 * 1000
/** The first passes come apart, so that they do not meet over the queue and the records. */
const FIRST_FILE_PASS = 30_000
const FIRST_RECORD_PASS = 60_000

/** In the temporary folder; what a task in print makes there stays only when the program breaks off. */
const WORK_FOLDERS = ['processed-pdfs', 'merged-prints', 'photo-print-pdfs']

/** Deletes downloaded order files, leftovers of prints and finished records after 24 hours. */
export class DirectoryListener {
  monitorDirectory = ''
  downloadDirectory = ''
  private readonly sweep = new FileSweep()
  private fileTimer: NodeJS.Timeout | undefined
  private recordTimer: NodeJS.Timeout | undefined

  async initialize(): Promise<void> {
    try {
      const folders = readCleanerFolders()
      if (folders) {
        this.monitorDirectory = folders.monitorDir
        this.downloadDirectory = folders.downloadDir
      }
    } catch (error) {
      logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, '[DirectoryListener] 获取目录配置失败:', error)
    }
    this.startFileCleanup()
    this.startRecordsCleanup()
  }

  startFileCleanup(): void {
    clearInterval(this.fileTimer)
    const pass = () => void this.cleanupOldFiles()
    setTimeout(pass, FIRST_FILE_PASS).unref()
    this.fileTimer = setInterval(pass, HOUR).unref()
  }

  startRecordsCleanup(): void {
    clearInterval(this.recordTimer)
    const pass = () => void this.cleanupOldRecords()
    setTimeout(pass, FIRST_RECORD_PASS).unref()
    this.recordTimer = setInterval(pass, HOUR).unref()
  }

  async cleanupOldFiles(): Promise<void> {
    const folders = [this.monitorDirectory, getDefaultDownloadDir(), this.downloadDirectory]
    const work = WORK_FOLDERS.map((name) => path.join(os.tmpdir(), name))
    await this.sweep.run(new Set([...folders.filter(Boolean), ...work]))
  }

  async cleanupOldRecords(): Promise<void> {
    await cleanupOldRecords()
  }

  /** Keeps the folders that are given, and cleans at once. */
  updateConfig({ monitorDir, downloadDir }: Partial<CleanerFolders> = {}): void {
    this.updateDirectories(monitorDir, downloadDir)
    console.log('[DirectoryListener] folders:', this.monitorDirectory, this.downloadDirectory)
    this._persistConfig()
    void this.cleanupOldFiles()
  }

  updateDirectories(monitorDir?: string, downloadDir?: string): void {
    this.monitorDirectory = folderIn(monitorDir) || this.monitorDirectory
    this.downloadDirectory = folderIn(downloadDir) || this.downloadDirectory
  }

  /** Nobody calls it yet. */
  updateSaveDays(days: number): void {
    console.log(`[DirectoryListener] files stay 24 hours; ${days} days are ignored`)
  }

  async restart(): Promise<void> {
    this.stop()
    await this.initialize()
  }

  /** A first pass that is still to come runs all the same. */
  stop(): void {
    clearInterval(this.fileTimer)
    clearInterval(this.recordTimer)
  }

  private _persistConfig() {
    try {
      keepCleanerFolders({ monitorDir: this.monitorDirectory, downloadDir: this.downloadDirectory })
    } catch (error) {
      logError(LOG_ACTIONS.DIR_CLEANUP_ERROR, '[DirectoryListener] 持久化配置失败:', error)
    }
  }
}
