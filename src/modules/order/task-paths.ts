import { createHash } from 'node:crypto'
import os from 'node:os'
import path from 'node:path'
import { PRINTER_TYPE } from '../../shared/records/print-task'

const MAX_LENGTH = 100
/** File systems take 255 bytes or letters; a file on its way has 30 more behind its name. */
const MAX_BYTES = 225

type NamePart = string | number | null | undefined

/** A text that Windows takes as one part of a path. */
export function sanitizeFileName(name: unknown): string {
  if (!name) return 'unknown'
  const clean = String(name)
    .replace(/[\\/:*?"<>|\p{Cc}]/gu, '_')
    .replace(/\s+/g, '_')
    .replace(/_+/g, '_')
    .replace(/^_|_$/g, '')
  // Other programs cannot open what ends in a dot.
  return shorten(clean).replace(/\.+$/, '') || 'file'
}

function shorten(name: string) {
  if (name.length <= MAX_LENGTH) return name
  const extension = extensionOf(name)
  return name.slice(0, MAX_LENGTH - extension.length) + extension
}

function extensionOf(name: string) {
  const dot = name.lastIndexOf('.')
  return dot >= 0 && name.length - dot < 10 ? name.slice(dot) : ''
}

/** Joins clean parts. Where they are too long together, a mark made of all of them keeps the name apart. */
function joinParts(parts: unknown[]) {
  const name = parts.map(sanitizeFileName).join('_')
  if (Buffer.byteLength(name) <= MAX_BYTES) return name
  const mark = createHash('sha256').update(name).digest('hex').slice(0, 16)
  const end = `_${mark}${extensionOf(name)}`
  const letters = [...name]
  while (Buffer.byteLength(letters.join('') + end) > MAX_BYTES) letters.pop()
  return letters.join('') + end
}

/** Where a print file lies: a folder for order and printer, in it one file for each item. */
export function buildPrintUrl(
  fileSaveDir: string,
  orderSn: NamePart,
  orderItemId: NamePart,
  fileName: NamePart,
  printerName: NamePart = 'default',
): string {
  const name = joinParts([orderSn || 'default', orderItemId || 'default', fileName || 'file'])
  return path.join(taskFolder(fileSaveDir, orderSn, printerName), name)
}

export function buildPickupCodePath(
  fileSaveDir: string,
  orderSn: NamePart,
  printerName: NamePart = 'default',
): string {
  return path.join(taskFolder(fileSaveDir, orderSn, printerName), 'pickup_code.pdf')
}

/** The usual one. */
export function taskFolder(
  fileSaveDir: string,
  orderSn: NamePart,
  printerName: NamePart = 'default',
): string {
  const name = joinParts([orderSn || 'default', printerName || 'default'])
  return path.join(fileSaveDir || os.tmpdir(), name)
}

interface OrderKind {
  printer_type?: unknown
  items?: { product_type?: unknown }[] | null
}

export function isPhotoPrintOrder(orderData: OrderKind | null | undefined): boolean {
  const isPhoto =
    orderData?.printer_type === PRINTER_TYPE.PHOTO ||
    (Array.isArray(orderData?.items) &&
      orderData.items.some((item) => item?.product_type === PRINTER_TYPE.PHOTO))
  console.log(`[TaskPaths] ${isPhoto ? 'Photo' : 'Document'} order`)
  return isPhoto
}
