import { type FileKind, fileOf } from '../order-files/kinds'

export type Fields = Record<string, unknown>

/** The cloud's codes for so many pages on a sheet. */
const perSheetCodes = { 1: 'nsy', 2: 'ehy', 3: 'shy', 4: 'sihy', 6: 'lhy', 8: 'bsy', 9: 'jhy' }

/** A file of an order, and how the customer wants it printed. */
export interface PrintFile {
  /** what lies on the file host; a document without it */
  file?: FileKind
  /** as the customer named it */
  name?: string
  pages?: number
  copies?: number
  /** such as "2,4-5"; all pages without it */
  pageRange?: string
  perSheet?: keyof typeof perSheetCodes
  colour?: boolean
  bothSides?: boolean
  paper?: string
  /** inches of the photo paper, which make it a photo print */
  photo?: 5 | 6
  /** Windows name of the printer; without it the shop's first one that suits */
  printer?: string
  itemId?: number | string
  /** more members of the file's entry or of its order line, or other ones; undefined leaves one out */
  entry?: Fields
  line?: Fields
}

export interface EnteredFile {
  /** its entry in the list of files */
  file: Fields
  /** its order line */
  line: Fields
  /** its print settings, as the line or the file carries them */
  content: Fields
}

/** How an order names one file; `folder` is its place on the file host. */
export function enterFile(folder: string, itemId: number, wanted: PrintFile): EnteredFile {
  const { file = 'document', photo } = wanted
  const usual = fileOf(file)
  const { name = usual.name, pages = usual.pages } = wanted
  const type = usual.name.split('.').pop()?.toLowerCase()
  const order_item_id = wanted.itemId ?? itemId
  const query = pages === undefined ? '' : `?pages=${pages}`
  return {
    file: { order_item_id, name, type, url: `${folder}/${file}.${type}${query}`, ...wanted.entry },
    line: {
      order_item_id,
      product_sn: photo ? `PHOTO-${photo}` : 'DOC-A4',
      product_name: photo ? `${photo}寸照片` : '文档打印',
      product_type: photo ? 2 : 1,
      product_price: '1.50',
      ...wanted.line,
    },
    content: {
      print_settings: { copy_num: wanted.copies ?? 1, ...settings(wanted) },
      shrink: perSheetCodes[wanted.perSheet ?? 1],
      preview_file_ids: Array.from({ length: pages ?? 1 }, (_, index) => index + 1),
    },
  }
}

function settings({ photo, paper, colour, bothSides, pageRange }: PrintFile) {
  if (photo) return { method: { value_code: 'cy' }, format_size: photo }
  return {
    size: { value_code: paper ?? 'A4' },
    color: { value_code: colour ? 'cs' : 'hb' },
    printWay: { value_code: bothSides ? 'sm' : 'dm' },
    page_range: pageRange ?? '',
  }
}
