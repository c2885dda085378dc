/*
 * Lists the simulated PC's printers and translates the platform's options for printing to PDF into
 * the parameters of the browser's command.
 */
import type * as Electron from 'electron'
import { thisPc } from '../pc'
import { listedPrinters } from '../printers/print-system.cjs'
import type { Protocol } from './browser-pipe'

export function installedPrinters(): Electron.PrinterInfo[] {
  return listedPrinters(thisPc().root).map(({ name, comment = '' }) => ({
    name,
    displayName: name,
    description: comment,
    options: {},
  }))
}

const MM_PER_INCH = 25.4
const USUAL_MARGIN = 0.4
const paperSizes: Record<string, [width: number, height: number]> = {
  A3: [297, 420],
  A4: [210, 297],
  A5: [148, 210],
  Letter: [215.9, 279.4],
}

/** The platform's PDF options in the browser's terms; lengths are inches in both. */
export function pdfSettings(
  options: Electron.PrintToPDFOptions = {},
): Protocol.Page.printToPDFParameters {
  // The named options are taken out so that rest carries just those handed on unchanged.
  const { pageSize = 'Letter', margins = {}, ...rest } = options
  // A named size is looked up in millimetres and converted below: A4 gives 210 / 25.4, about 8.27
  // inches, by 11.69. A size given as an object is already in inches and skips the division.
  const size = typeof pageSize === 'string' ? paperSizes[pageSize] : undefined
  if (typeof pageSize === 'string' && !size) {
    throw new Error(`the simulated desktop has no paper size ${pageSize} yet`)
  }
  const custom = pageSize as Electron.Size
  // A margin of 0 stays 0, since ?? replaces just null and undefined.
  return {
    ...rest,
    paperWidth: size ? size[0] / MM_PER_INCH : custom.width,
    paperHeight: size ? size[1] / MM_PER_INCH : custom.height,
    marginTop: margins.top ?? USUAL_MARGIN,
    marginBottom: margins.bottom ?? USUAL_MARGIN,
    marginLeft: margins.left ?? USUAL_MARGIN,
    marginRight: margins.right ?? USUAL_MARGIN,
  }
}
