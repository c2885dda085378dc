import { executePowerShell } from './command-runners'
import { quoted } from './powershell-text'
import type { CommandResult, PrintJobList, SpoolerJobEntry } from './types'

/**
 * PowerShell, just started on a slow PC beside a virus scanner, takes longer than any query may. Here giving
 * up costs more than waiting: the job stays, and prints beside its next try.
 */
const CANCEL_LIMIT_MS = 20_000

/** As a text the status is told in words ("Error, Printing"), which callers look for. */
const listScript = (
  printerName: string,
) => `Get-PrintJob -PrinterName ${quoted(printerName)} -ErrorAction SilentlyContinue |
  Select-Object Id, DocumentName, @{ Name = 'JobStatus'; Expression = { "$($_.JobStatus)" } }, SubmittedTime,
    @{ Name = 'Age'; Expression = { ((Get-Date) - $_.SubmittedTime).TotalSeconds } } |
  ConvertTo-Json -Compress`

export async function getPrintJobs(printerName: string): Promise<PrintJobList> {
  const run = await executePowerShell(listScript(printerName))
  if (!run.success) return run
  const output = run.stdout.trim()
  const complaint = run.stderr.trim().slice(0, 200)
  if (!output && complaint) {
    return { success: false, error: `Get-PrintJob 无输出且命令报错: ${complaint}` }
  }
  try {
    // PowerShell writes nothing for no job, and one job without a list around it.
    const jobs: SpoolerJobEntry[] = output ? [JSON.parse(output)].flat() : []
    return { success: true, jobs, count: jobs.length }
  } catch {
    return parsePrintJobsText(output)
  }
}

/** Reads a table: a heading, a rule, then one job a line. */
export function parsePrintJobsText(text: string): PrintJobList {
  const lines = text.trim().split('\n')
  if (lines.length < 3) return { success: false, error: '打印作业输出无法解析（非预期格式）' }
  const jobs = lines.slice(2).flatMap((line): SpoolerJobEntry[] => {
    const [Id = '', DocumentName = '', ...rest] = line.trim().split(/\s+/)
    if (rest.length < 2) return []
    const JobStatus = rest.slice(0, -2).join(' ')
    return [{ Id, DocumentName, JobStatus, SubmittedTime: rest.slice(-2).join(' '), Age: 0 }]
  })
  return { success: true, jobs, count: jobs.length }
}

/** All words that Windows has for a job that has not had its turn. */
export const WAITING_JOB = '^(Normal|Spooling|Rendering\\w*|Deleting|Deleted|Retained|, )*$'

/**
 * Success means that PowerShell ended well, not that there was such a job. What it found it describes in its
 * output: how far the job was just then. Who asks before the call whether the job has begun knows less: PowerShell
 * needs a second or more to start.
 */
export async function cancelPrintJob(
  printerName: string,
  jobId: number | string,
  { unlessBegun = false } = {},
): Promise<CommandResult> {
  const id = String(jobId)
  if (!/^\d+$/.test(id)) return { success: false, error: `no job id: ${jobId}` }
  const run = await deleteTogether(printerName, id, unlessBegun)
  return run.success ? { ...run, stdout: findJob(run.stdout, id) } : run
}

interface Deletion {
  ids: string[]
  run: Promise<CommandResult>
}

/** by printer: PowerShell is at work on the one, and is to do the other next */
const running = new Map<string, Promise<CommandResult>>()
const next = new Map<string, Deletion>()

/** When a rush of orders meets a jam, all of them are to be deleted at once: a process for each would be too much. */
function deleteTogether(printerName: string, id: string, unlessBegun: boolean) {
  const key = `${unlessBegun} ${printerName}`
  const waiting = next.get(key)
  if (waiting) {
    waiting.ids.push(id)
    return waiting.run
  }
  const ids = [id]
  const run: Deletion['run'] = Promise.resolve(running.get(key)).then(async () => {
    next.delete(key)
    const script = deletionScript(printerName, ids, unlessBegun)
    const answer = await executePowerShell(script, { timeout: CANCEL_LIMIT_MS })
    if (running.get(key) === run) running.delete(key)
    return answer
  })
  next.set(key, { ids, run })
  running.set(key, run)
  return run
}

function deletionScript(printerName: string, ids: string[], unlessBegun: boolean) {
  const isMeant = [`$_.Id -in (${ids.join(', ')})`]
  if (unlessBegun) isMeant.push(`"$($_.JobStatus)" -match '${WAITING_JOB}'`, '-not $_.PagesPrinted')
  return `Get-PrintJob -PrinterName ${quoted(printerName)} | Where-Object { ${isMeant.join(' -and ')} } |
  ForEach-Object {
    $_ | Remove-PrintJob -ErrorAction SilentlyContinue
    $_ | Select-Object Id, JobStatus, PagesPrinted
  } | ConvertTo-Json -Compress`
}

/** What PowerShell says of one of the jobs. */
function findJob(output: string, id: string) {
  try {
    const found = [JSON.parse(output || '[]')].flat().find((job) => String(job.Id) === id)
    return found ? JSON.stringify(found) : ''
  } catch {
    return output
  }
}
