import os from 'node:os'
import path from 'node:path'
import { PRINTER_TYPE } from '../../shared/records/print-task'

const MAX_LENGTH = 100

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
  const dot = name.lastIndexOf('.')
  const extension = dot >= 0 && name.length - dot < 10 ? name.slice(dot) : ''
  return name.slice(0, MAX_LENGTH - extension.length) + extension
}

/** Where a print file lies: a folder for order and printer, in it one file for each item. */
export function buildPrintUrl(
  fileSaveDir: string,
  orderSn: NamePart,
  orderItemId: NamePart,
  fileName: NamePart,
  printerName: NamePart = 'default',
): string {
  const name = [orderSn || 'default', orderItemId || 'default', fileName || 'file']
  return path.join(
    taskFolder(fileSaveDir, orderSn, printerName),
    name.map(sanitizeFileName).join('_'),
  )
}

export function buildPickupCodePath(
  fileSaveDir: string,
  orderSn: NamePart,
  printerName: NamePart = 'default',
): string {
  return path.join(taskFolder(fileSaveDir, orderSn, printerName), 'pickup_code.pdf')
}

function taskFolder(fileSaveDir: string, orderSn: NamePart, printerName: NamePart) {
  const name = [orderSn || 'default', printerName || 'default'].map(sanitizeFileName).join('_')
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
