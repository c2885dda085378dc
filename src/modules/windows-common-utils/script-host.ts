import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { runCommand } from '../base/windows-command'

export type ScriptRun =
  | {
      success: true
      /** what the script wrote to the file `WScript.ScriptFullName & ".out"`; empty without one */
      answer: string
      /** what it wrote to the console */
      output: string
    }
  | { success: false; reason: 'not written' | 'not started' | 'too late'; error: string }

/**
 * Runs a generated VBScript in a script host of its own, which is killed after the time limit. Nothing
 * stays behind. Scripts are constants: no text that comes from outside gets into one.
 */
export async function runScript(
  prefix: string,
  script: string,
  timeLimit: number,
): Promise<ScriptRun> {
  const random = Math.random().toString(36).slice(2, 8).padEnd(6, '0')
  const file = path.join(os.tmpdir(), `${prefix}_${Date.now()}_${random}.vbs`)
  const answerFile = `${file}.out`
  try {
    // The script host reads no UTF-8: of all that it reads only this holds every name.
    await fs.writeFile(file, `\ufeff${script.replace(/\r?\n/g, '\r\n')}`, 'utf16le')
    const args = ['//nologo', `//T:${Math.ceil(timeLimit / 1000)}`, file]
    const run = await runCommand('cscript.exe', args, { timeLimit })
    if (!run.success && run.timedOut) {
      return { success: false, reason: 'too late', error: 'cscript 执行超时' }
    }
    if (!run.success && run.errorCode) {
      const error = `cscript 进程创建失败(${run.errorCode})`
      return { success: false, reason: 'not started', error }
    }
    // What a script answered counts, whatever it ended with.
    return { success: true, answer: await read(answerFile), output: run.stdout }
  } catch (error) {
    return { success: false, reason: 'not written', error: (error as Error).message }
  } finally {
    await Promise.all([remove(file), remove(answerFile)])
  }
}

async function read(file: string) {
  const text = await fs.readFile(file, 'utf16le').catch(() => '')
  // The mark at its beginning counts as a blank.
  return text.trim()
}

/** A host that was just killed may hold its files a moment longer. */
const remove = (file: string) =>
  fs.rm(file, { force: true, recursive: true, maxRetries: 3, retryDelay: 100 }).catch(() => {})
