import fs from 'node:fs/promises'
import path from 'node:path'
import { delay } from '../../shared/time-limit'
import { executeCmd } from './command-runners'
import type { SpoolClearResult, SpoolerRestartResult, SpoolerServiceStatus } from './types'

/** The commands answer before the service has got there. */
const STOPPING_MS = 3000
const STARTING_MS = 5000

export async function checkSpoolerService(): Promise<SpoolerServiceStatus> {
  const run = await executeCmd('sc query spooler')
  if (!run.success) return run
  const isRunning = run.stdout.includes('RUNNING')
  const isStopped = run.stdout.includes('STOPPED')
  if (!isRunning && !isStopped) {
    const said = run.stdout.trim().slice(0, 200) || '空输出'
    return { success: false, error: `无法解析 spooler 服务状态: ${said}` }
  }
  const state = /STATE\s*:\s*(\d)/.exec(run.stdout)?.[1] ?? 'unknown'
  return {
    success: true,
    status: isRunning ? 'running' : 'stopped',
    details: { isRunning, isStopped, state },
    command: isStopped ? 'net start spooler' : undefined,
  }
}

/** Not when nobody can tell. */
export async function isSpoolerStopped(): Promise<boolean> {
  const service = await checkSpoolerService()
  return service.success && service.status === 'stopped'
}

export async function restartSpoolerService(): Promise<SpoolerRestartResult> {
  const stop = await executeCmd('net stop spooler /y')
  if (!stop.success) return { success: false, error: `停止服务失败: ${stop.error}` }
  await delay(STOPPING_MS)
  const start = await executeCmd('net start spooler')
  if (!start.success) return { success: false, error: `启动服务失败: ${start.error}` }
  await delay(STARTING_MS)
  const query = await checkSpoolerService()
  if (!query.success) return { success: false, isRunning: false, error: query.error }
  const isRunning = query.status === 'running'
  return { success: isRunning, isRunning, output: query.details }
}

/** Deletes the files of all waiting jobs. It leaves the service alone, and what that holds open. */
export async function clearSpoolDirectory(
  folder = `${process.env.windir}\\System32\\spool\\PRINTERS\\`,
): Promise<SpoolClearResult> {
  try {
    const names = await fs.readdir(folder)
    let deleted = 0
    for (const name of names) {
      const isGone = fs.unlink(path.join(folder, name)).then(
        () => true,
        () => false,
      )
      if (await isGone) deleted++
    }
    return { success: true, deleted, failed: names.length - deleted, total: names.length }
  } catch (error) {
    return { success: false, error: (error as Error).message }
  }
}
