import fs from 'node:fs'
import path from 'node:path'
import { pictureSize } from '../../../shared/pdf-composer/photo-paper'
import type { OrderItem } from '../../../shared/records/print-task'
import { onceReadable } from '../../base/held-file'
import type { AutoPrintQueueHandlerV2 as Handler } from '../../print-queue-handler'
import type { PageToPrint } from './html-to-pdf'
import { newTemporaryPdf } from './temporary-pdf'

const POINTS_PER_INCH = 72

/** Nothing but the one picture is loaded, and no script of the page runs. */
const POLICY = `default-src 'none'; img-src file:; style-src 'unsafe-inline'`

/**
 * The picture is shown only now: a few bytes can hold pixels that take gigabytes. `decode()` would say nothing about
 * pixels that are missing, and wait for ever in a window that is not drawn.
 */
const SHOW_PICTURE = `(async () => {
  const [picture] = document.images
  const { naturalWidth: width, naturalHeight: height } = picture
  if (width * height > 60e6) return width + ' × ' + height + ' 像素过大'
  const corner = await createImageBitmap(picture, 0, 0, 1, 1).catch(() => null)
  if (!corner) return '图片已损坏'
  picture.hidden = false
})()`

/**
 * Has the platform's browser make a page of a picture: it knows more kinds than the PDF worker, and the viewer would
 * print a corner of it. Fails with an `UnprintablePage` when the picture is to blame.
 */
export async function showOnPage(
  handler: Handler,
  picture: string,
  orderItem: OrderItem,
): Promise<string> {
  const pdf = newTemporaryPdf('photo-print-pdfs', 'photo', orderItem.order_item_id)
  // The browser opens no longer paths than most programs on Windows.
  const copy = `${pdf}${path.extname(picture)}`
  const html = `${pdf}.html`
  try {
    await onceReadable(() => fs.promises.copyFile(picture, copy))
    await fs.promises.writeFile(html, pageWith(path.basename(copy), orderItem))
    await fs.promises.writeFile(pdf, await handler._htmlToPdfBuffer(html, paperFor(orderItem)))
    return pdf
  } finally {
    for (const file of [copy, html]) await fs.promises.rm(file, { force: true }).catch(() => {})
  }
}

/** A photo covers its paper to every edge; of a document nothing may be cut off. */
function pageWith(picture: string, { method }: OrderItem) {
  const style = `position:fixed;inset:0;width:100%;height:100%;object-fit:${method ? 'cover' : 'contain'}`
  return `<!doctype html>
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<img hidden style="${style}" src="${encodeURIComponent(picture)}">`
}

function paperFor(orderItem: OrderItem): PageToPrint {
  const { width, height } = pictureSize(orderItem)
  const pageSize = { width: width / POINTS_PER_INCH, height: height / POINTS_PER_INCH }
  return { pageSize, check: SHOW_PICTURE }
}
