import type { PrintParams } from '../../shared/records/print-task'

/** The cloud's names for the pages on a sheet, and those that the PDF work knows. */
export const SHRINK_MAP: Record<string, string> = {
  nsy: '0',
  ehy: '2-1',
  shy: '3-1',
  sihy: '4-1',
  lhy: '6-1',
  bsy: '8-1',
  jhy: '9-1',
}

interface PrintSettings {
  copy_num?: number | string
  page_range?: string
  size?: Coded
  color?: Coded
  printWay?: Coded
  method?: Coded
  format_size?: string | number
}
type Coded = { value_code?: string } | null

interface ProductContent {
  print_settings?: PrintSettings | null
  shrink?: string
  preview_file_ids?: unknown
}

/**
 * Reads what the cloud has sent; `_resolvePrintParams` of the print queue reads a task's item for the printer. What an
 * order line, a file or an order says itself counts more than its product content, copies aside.
 */
export function resolvePrintParams(source?: object | null, productContent?: unknown): PrintParams {
  const content = readContent(productContent)
  const settings = content.print_settings ?? {}
  const own = (source ?? {}) as Partial<PrintParams>
  const { shrink = '' } = content
  const previews = content.preview_file_ids
  return {
    copy_num: readCopies(settings.copy_num),
    page_range: own.page_range || settings.page_range || '',
    shrink: (own.shrink ?? '') === '' ? mapShrink(shrink) : own.shrink || '0',
    page_total: own.page_total || (Array.isArray(previews) ? previews.length : ''),
    paper_size: textIn(own.paper_size) || textIn(settings.size?.value_code),
    color_type: own.color_type || settings.color?.value_code || '',
    print_way: own.print_way || settings.printWay?.value_code || '',
    method: own.method || settings.method?.value_code || '',
    format_size: own.format_size || settings.format_size || '',
  }
}

function readContent(content: unknown): ProductContent {
  try {
    const value = typeof content === 'string' ? JSON.parse(content) : content
    return typeof value === 'object' && value !== null ? value : {}
  } catch {
    return {}
  }
}

function readCopies(copies: number | string | undefined) {
  const count = Number.parseInt(String(copies), 10)
  return count > 0 ? count : 1
}

/** The program that prints knows papers by name alone. */
const textIn = (value: unknown) => (typeof value === 'string' ? value : '')

const mapShrink = (code: string) =>
  (Object.hasOwn(SHRINK_MAP, code) ? SHRINK_MAP[code] : code) || '0'
