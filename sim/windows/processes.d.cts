interface PcProcess {
  name: string
  pid: number
  live?: boolean
}
export function findProcesses(processes: PcProcess[], name?: string): PcProcess[]
export function runsOnThisPc(pid: number): boolean
