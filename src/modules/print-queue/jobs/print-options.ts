import type { ColorMode, DuplexMode } from '../types'

export type PrintSettings = [
  copies: number,
  colorMode: ColorMode,
  duplexMode: DuplexMode,
  paperSize?: string | null,
]

export interface PrimaryPrintOptions {
  printerName: string
  filePath: string
  jobName: string
  copies: number
  duplex: DuplexMode
  monochrome: boolean
  /** none: the printer's own paper */
  pageSize?: string
  margins: { top: number; bottom: number; left: number; right: number }
  scaleFactor: number
}

export interface FallbackPrintOptions {
  printer: string
  /** arguments for the viewer */
  win32: ['-print-settings', string]
  paperSize?: string
}

export const buildPrimaryPrintOptions = (
  filePath: string,
  printerName: string,
  ...[copies, colorMode, duplexMode, paperSize]: PrintSettings
): PrimaryPrintOptions => ({
  printerName,
  filePath,
  jobName: `Job_${Date.now()}_${Math.random().toString(36).slice(2, 11)}`,
  copies: copies || 1,
  duplex: duplexMode,
  monochrome: colorMode === 'monochrome',
  ...(paperSize ? { pageSize: paperSize } : {}),
  margins: { top: 0, bottom: 0, left: 0, right: 0 },
  scaleFactor: 100,
})

export const buildFallbackPrintOptions = (
  printerName: string,
  ...[copies, colorMode, duplexMode, paperSize]: PrintSettings
): FallbackPrintOptions => ({
  printer: printerName,
  win32: ['-print-settings', viewerSettings(copies, colorMode, duplexMode)],
  ...(paperSize ? { paperSize } : {}),
})

/** As the viewer reads them: without scaling a page comes out in its own size. */
export const viewerSettings = (copies: number, colorMode: ColorMode, duplexMode: DuplexMode) =>
  [
    'noscale',
    ...(copies > 1 ? [`${copies}x`] : []),
    colorMode === 'color' ? 'color' : 'monochrome',
    duplexMode === 'duplex' ? 'duplex' : 'simplex',
  ].join(',')
