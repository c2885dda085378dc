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

/**
 * Success means that PowerShell ended well, not that there was such a job. What it found it describes in its
 * output: how far the job was just then.
 */
export async function cancelPrintJob(
  printerName: string,
  jobId: number | string,
): Promise<CommandResult> {
  if (!/^\d+$/.test(String(jobId))) return { success: false, error: `no job id: ${jobId}` }
  return executePowerShell(
    `Get-PrintJob -PrinterName ${quoted(printerName)} | Where-Object { $_.Id -eq ${jobId} } |
  ForEach-Object {
    $_ | Remove-PrintJob -ErrorAction SilentlyContinue
    $_ | Select-Object Id, JobStatus, PagesPrinted
  } | ConvertTo-Json -Compress`,
    { timeout: CANCEL_LIMIT_MS },
  )
}
