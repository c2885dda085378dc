/** Which order a file belongs to, and the how manyth of it this is, from 1. */
export interface FileLabel {
  order: string
  file: number
}

export interface PageLabel extends FileLabel {
  page: number
  /** how many pages the file has */
  pages: number
}

/** The words that tell a page from every other, on paper as well as in the file. */
export const labelText = ({ order, file, page, pages }: PageLabel) =>
  `Order ${encodeURIComponent(order)}, file ${file}, page ${page} of ${pages}`

export function readLabel(text: string): PageLabel | undefined {
  const words = /Order (\S+), file (\d+), page (\d+) of (\d+)/.exec(text)
  if (!words) return
  const [, order = '', file, page, pages] = words
  return {
    order: decodeURIComponent(order),
    file: Number(file),
    page: Number(page),
    pages: Number(pages),
  }
}
