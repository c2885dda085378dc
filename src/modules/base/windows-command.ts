import { type ChildProcess, execFile, spawn, spawnSync } from 'node:child_process'

export interface CommandLimits {
  /** milliseconds until the command is ended */
  timeLimit?: number
  /** bytes of output until the command is ended */
  outputLimit?: number
}

interface Output {
  stdout: string
  stderr: string
}

export interface CommandFailure extends Output {
  success: false
  /** null when the command did not start or was ended */
  exitCode: number | null
  timedOut: boolean
  /** the system's name for the fault, such as ENOENT, when the command could not be run */
  errorCode?: string
  /** names the command and repeats what it said, but never its arguments */
  error: string
}

export type CommandResult = (Output & { success: true; exitCode: 0 }) | CommandFailure

export type StartResult = { success: true; child: ChildProcess } | { success: false; error: string }

/** A text that stands in the source. One put together at run time does not compile. */
export type Constant<Text extends string> =
  Record<never, never> extends Record<Text, 1> ? never : Text

const DEFAULTS = { timeLimit: 10_000, outputLimit: 10 * 1024 * 1024 }

/** Runs a Windows command without a window. Arguments reach it exactly as given, whatever they hold. */
export function runCommand(file: string, args: string[], limits?: CommandLimits) {
  return run(file, args, limits)
}

/**
 * Runs a line through the command shell, for what only the shell can do, such as `%windir%`.
 * It takes constants only: the shell would obey whatever else got into the line.
 */
export function runShellLine<Text extends string>(
  line: Text & Constant<Text>,
  limits?: CommandLimits,
) {
  return run(line, [], limits, true)
}

/** The same as `runCommand` for the last moments of the program, when nothing can be awaited. */
export function runCommandSync(
  file: string,
  args: string[],
  limits?: CommandLimits,
): CommandResult {
  const { timeLimit, outputLimit } = { ...DEFAULTS, ...limits }
  try {
    const { error, status, stdout, stderr } = spawnSync(file, args, {
      timeout: timeLimit,
      maxBuffer: outputLimit,
      killSignal: 'SIGKILL',
      windowsHide: true,
    })
    if ((error as Fault)?.code === 'ETIMEDOUT') return lateFailure(file, timeLimit)
    return toResult(file, stdout, stderr, status, error)
  } catch (error) {
    return toResult(file, null, null, null, error as Error)
  }
}

/** Starts a program that goes on running when this one ends. */
export function startDetached(file: string, args: string[]): Promise<StartResult> {
  return new Promise((resolve) => {
    const fail = (error: Error) => resolve({ success: false, error: error.message })
    try {
      const child = spawn(file, args, { detached: true, stdio: 'ignore', windowsHide: true })
      // Most start failures are reported after the call; without a listener they would end us.
      child.on('error', fail)
      child.once('spawn', () => resolve({ success: true, child }))
      child.unref()
    } catch (error) {
      fail(error as Error)
    }
  })
}

function run(file: string, args: string[], limits?: CommandLimits, shell = false) {
  const { timeLimit, outputLimit } = { ...DEFAULTS, ...limits }
  return new Promise<CommandResult>((resolve) => {
    const options = { encoding: 'buffer', maxBuffer: outputLimit, windowsHide: true } as const
    try {
      const child = execFile(file, args, { ...options, shell }, (error, stdout, stderr) => {
        clearTimeout(timer)
        const exitCode = error ? (typeof error.code === 'number' ? error.code : null) : 0
        resolve(toResult(file, stdout, stderr, exitCode, error))
      })
      const timer = setTimeout(() => {
        resolve(lateFailure(file, timeLimit))
        void end(child, shell)
      }, timeLimit)
      // Some commands wait for the end of their input before they answer.
      child.stdin?.end()
    } catch (error) {
      resolve(toResult(file, null, null, null, error as Error))
    }
  })
}

async function end(child: ChildProcess, isShell: boolean) {
  // Ended alone, the shell would leave the command running that it waits for.
  if (isShell) await runCommand('taskkill', ['/f', '/t', '/pid', `${child.pid}`])
  child.stdout?.destroy()
  child.stderr?.destroy()
  child.kill('SIGKILL')
}

type Fault = { code?: string | number | null; message: string } | null | undefined

function toResult(
  command: string,
  out: Buffer | null,
  err: Buffer | null,
  exitCode: number | null,
  fault: Fault,
): CommandResult {
  const stdout = decode(out)
  const stderr = decode(err)
  if (exitCode === 0 && !fault) return { success: true, exitCode, stdout, stderr }
  const failure = { success: false, stdout, stderr, exitCode, timedOut: false } as const
  if (typeof fault?.code === 'string') {
    return { ...failure, errorCode: fault.code, error: fault.message }
  }
  const end = exitCode === null ? 'ended from outside' : `exit code ${exitCode}`
  const said = stderr.trim() || stdout.trim()
  return { ...failure, error: `Command failed: ${command}, ${end}\n${said}`.trim() }
}

function lateFailure(command: string, timeLimit: number): CommandFailure {
  const error = `${command} did not end within ${timeLimit} ms`
  return { success: false, stdout: '', stderr: '', exitCode: null, timedOut: true, error }
}

/** Chinese Windows answers in its own code page unless a command was told otherwise. */
function decode(bytes: Buffer | null) {
  if (!bytes) return ''
  try {
    // As a stream, a character cut in half by the output limit is no error.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true })
  } catch {
    return new TextDecoder('gb18030').decode(bytes)
  }
}
