export function readState(folder: string, subject: string): unknown
export function writeState(folder: string, subject: string, value: unknown): void
export function changeState<T>(folder: string, subject: string, change: (value: T) => unknown): void
export function appendToLog(folder: string, log: string, entry: Record<string, unknown>): void
export function isRunning(pid: number): boolean
