interface PcProcess {
  name: string
  pid: number
  live?: boolean
}
export function findProcesses<Process extends PcProcess>(
  processes: Process[],
  name?: string,
): Process[]
export function runsOnThisPc(pid: number): boolean
export function switchOff(root: string): void
