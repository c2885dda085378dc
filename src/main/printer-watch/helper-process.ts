import { type ChildProcess, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { followLines } from '../../modules/base/lines'
import type { HelperCommand } from './types'

/** So long a helper may take to end by itself. */
const END_LIMIT_MS = 1000

interface Events {
  started: [pid: number]
  /** one event of the protocol */
  line: [line: string]
  /** one line of its error output */
  complaint: [line: string]
  /** it is gone, and all that it said has been heard */
  ended: [exitCode: number | null]
}

/** One run of the helper program. Once told to end it is heard no more, whatever it still does. */
export class HelperProcess extends EventEmitter<Events> {
  private readonly child: ChildProcess

  /** Fails when the system refuses the start at once; a later refusal is an early end. */
  constructor(file: string) {
    super()
    this.child = spawn(file, [], { windowsHide: true })
    const { stdin, stdout, stderr } = this.child
    const tell = (error: Error) => console.warn('[PrinterWatch] the helper:', error.message)
    for (const emitter of [this.child, stdin, stdout, stderr]) emitter?.on('error', tell)
    followLines(stdout, (line) => this.emit('line', line))
    followLines(stderr, (line) => this.emit('complaint', line))
    this.child.once('spawn', () => this.emit('started', this.pid))

    // However the program ends, no helper stays behind.
    const kill = () => this.kill()
    process.once('exit', kill)
    // A refused start has no other end than this one.
    this.child.once('close', (exitCode) => {
      process.off('exit', kill)
      this.emit('ended', exitCode)
    })
  }

  get pid(): number {
    return this.child.pid ?? 0
  }

  /** False when its input is closed. A write to a helper that has just died fails later. */
  send(command: HelperCommand, onFailure: (error: Error) => void): boolean {
    const { stdin } = this.child
    if (!stdin?.writable) return false
    stdin.write(`${JSON.stringify(command)}\n`, (error) => error && onFailure(error))
    return true
  }

  end(): void {
    this.removeAllListeners()
    this.send({ cmd: 'stop' }, () => {})
    this.child.stdin?.end()
    setTimeout(() => this.kill(), END_LIMIT_MS).unref()
  }

  private kill() {
    this.child.kill('SIGKILL')
  }
}
