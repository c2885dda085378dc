import { freshPrinters } from '../printers/fresh'
import type { DocumentPrinter, PhotoPrinter } from './shop'

/** What the shop's people call them, in the order of the simulated PC's list. */
const aliases = ['前台打印机', '二楼彩色打印机', '照片打印机', '柜台打印机']

/** The cloud's records of the simulated PC's printers; one that prints on no paper has none. */
export function activePrinters(store_id: number) {
  const printers: DocumentPrinter[] = []
  const photo_printers: PhotoPrinter[] = []
  const installed = freshPrinters.filter(({ port }) => port !== 'PORTPROMPT:')
  for (const [index, { name, driver, duplex = true, papers = ['A4'] }] of installed.entries()) {
    const alias = aliases[index] ?? ''
    const printer = { id: index + 1, store_id, name, alias, is_active: true, error_status: 0 }
    if (driver.startsWith('Photo')) {
      photo_printers.push({ ...printer, photo_size: 6, method: 'cy' })
      continue
    }
    printers.push({
      ...printer,
      type: driver.startsWith('Colour') ? 'cs' : 'hb',
      print_mode: duplex ? 'sm' : 'dm',
      paper_code: papers.join(','),
      is_priority: index === 0,
      is_dedicated: false,
      allow_bw_print: true,
      sort_page_color: false,
    })
  }
  return { printers, photo_printers }
}
