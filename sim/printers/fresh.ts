/** What a person or a test can do to a printer; see states.cjs for what Windows makes of it. */
export type PrinterState =
  | 'ready'
  | 'low paper'
  | 'wrong paper'
  | 'out of paper'
  | 'low toner'
  | 'out of toner'
  | 'door open'
  | 'jam'
  | 'output full'
  | 'needs service'
  | 'unknown fault'
  | 'switched off'
  | 'cable pulled'
  | 'set offline'
  | 'host away'
  | 'removed'
  | 'uninstalled'

/** Milliseconds until Windows notices; null: never. */
export interface Delays {
  /** a jam, an empty tray, an open door */
  fault?: number | null
  /** a printer that is off or has lost its cable */
  gone?: number | null
  /** the same, and a removed one, in the device layer */
  device?: number | null
  /** "use offline" switched on */
  setting?: number | null
  /** "use offline" switched off: Win32_Printer, and the spooler's own flag */
  settingOff?: number | null
  settingOffSpooler?: number | null
  /** a deleted job of which the printer has a part, until it leaves the list */
  deletion?: number | null
}

/** `printers.json`: one entry an installed printer. The registry names the default one. */
export interface InstalledPrinter {
  name: string
  driver: string
  /** tells the connection: USB001, IP_<address>, \\PC\share, WSD-…, PORTPROMPT: */
  port: string
  /** "ready" without it */
  state?: PrinterState
  /** milliseconds a page on paper, and for the viewer to hand one over */
  pageMs?: number
  spoolMs?: number
  colour?: boolean
  duplex?: boolean
  papers?: string[]
  trays?: string[]
  /** the driver tells faults also while no job is sent */
  tellsWhenIdle?: boolean
  /** Windows hears of the pages of a job; with some drivers it knows only the size */
  countsPages?: boolean
  delays?: Delays
  /** whether somebody has paused it in Windows: what is being printed comes out, and the rest waits */
  windowsQueue?: 'runs' | 'paused'
  /** what becomes of its jobs in the spooler's list */
  jobFault?: 'vanishes' | 'stays' | 'stays as sent' | 'comes back'
  /** how its host answers every connection, whatever its state */
  answers?: 'refused' | 'silent' | 'unknown name' | 'no route'
  /** the ports that are open; 9100, or 445 of a PC that shares it */
  ports?: number[]
  host?: string
  shareName?: string
  /** name of its device, where it differs from the driver's */
  device?: string
  /** ports that the device was plugged into before: Windows remembers it there */
  earlierPorts?: string[]
  comment?: string
  location?: string
}

/** `printing-faults.json`: what goes wrong with printing on the whole PC. Read at each call. */
export interface PrintingFaults {
  /** what the spooler service refuses to become */
  spoolerRefuses?: ('running' | 'stopped')[]
  /** this PC's network is down */
  noNetwork?: boolean
  /** the native job list: its file is missing, or its query fails */
  jobList?: 'missing' | 'fails' | 'hangs'
  /** printer-watch.exe */
  watch?: {
    /** it ends by itself so many milliseconds after its start */
    endsAfter?: number
    /** it runs and says nothing */
    silent?: boolean
    ignoresProbes?: boolean
    /** its lines come in two pieces, cut inside a character */
    cutsLines?: boolean
    /** it goes on though it was told to stop */
    survivesStop?: boolean
    /** a line of its error output */
    complaint?: string
  }
}

/** The names that the simulated cloud sends orders for, as they occur in shops, and a virtual one. */
export const freshPrinters: InstalledPrinter[] = [
  { name: 'Front Desk Laser', driver: 'Laser Class Driver', port: 'USB001', colour: false },
  {
    name: '彩色激光 (二楼)',
    driver: 'Colour Laser PCL 6',
    port: 'IP_192.168.10.31',
    papers: ['A4', 'A3'],
    tellsWhenIdle: false,
  },
  {
    name: 'Photo Corner',
    // Most printers keep the name of their driver: only then can a query by name find their device.
    driver: 'Photo Corner',
    port: 'USB002',
    papers: ['6寸', '5寸', 'A4'],
    pageMs: 8000,
    duplex: false,
    delays: { fault: null },
  },
  // shared by the PC at the counter, where it hangs on USB
  { name: '\\\\COUNTER-PC\\Front Desk Laser', driver: 'Laser Class Driver', port: 'USB001' },
  { name: 'Microsoft Print to PDF', driver: 'Microsoft Print To PDF', port: 'PORTPROMPT:' },
]

/** `spooler.json`: the service and the queues. The simulation writes it; look, but change the others. */
export const freshSpooler = {
  service: { wanted: 'running', since: 0 },
  lastJob: 0,
  woundOn: 0,
  queues: {} as Record<string, unknown>,
}
