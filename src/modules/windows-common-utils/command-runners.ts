import {
  type Constant,
  type CommandResult as Ended,
  runCommand,
  runShellLine,
} from '../base/windows-command'
import { powerShellErrors } from './powershell-text'
import type { CommandOptions, CommandResult } from './types'

const MIB = 1024 * 1024
const TIME_LIMIT_MS = 5000

/** UTF-8, or Chinese names come garbled; and no progress records between the answers. */
const FIRST_LINE =
  "[Console]::OutputEncoding=[Text.Encoding]::UTF8;$ProgressPreference='SilentlyContinue';\n"

/** The program and its arguments. Encoded, a script needs no quoting for the command line. */
export function buildPwshEncodedCommand(script: string) {
  const encoded = Buffer.from(FIRST_LINE + script, 'utf16le').toString('base64')
  const options = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass']
  return { file: 'powershell.exe', args: [...options, '-EncodedCommand', encoded] }
}

/** Runs a PowerShell script of any content. Texts in it that come from outside go through `quoted`. */
export async function executePowerShell(
  command: string,
  { timeout = TIME_LIMIT_MS, maxBuffer = 4 * MIB }: CommandOptions = {},
): Promise<CommandResult> {
  const { file, args } = buildPwshEncodedCommand(command)
  return toResult(await runCommand(file, args, { timeLimit: timeout, outputLimit: maxBuffer }))
}

/** Runs a line through the command shell. It takes constants only: see `runShellLine`. */
export async function executeCmd<Text extends string>(
  command: Text & Constant<Text>,
  { timeout = TIME_LIMIT_MS, maxBuffer = MIB }: CommandOptions = {},
): Promise<CommandResult> {
  return toResult(await runShellLine<Text>(command, { timeLimit: timeout, outputLimit: maxBuffer }))
}

function toResult(run: Ended): CommandResult {
  const stderr = powerShellErrors(run.stderr)
  if (run.success) return { success: true, stdout: run.stdout, stderr }
  const [reason] = run.error.split('\n', 1)
  const error = `${reason}\n${stderr.trim().slice(0, 500)}`.trim()
  return { success: false, error, code: run.errorCode ?? run.exitCode ?? undefined }
}
