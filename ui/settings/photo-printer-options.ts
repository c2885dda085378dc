import type { PhotoPrinter } from '../../src/shared/records/cloud'
import type { PhotoPrinterOptions } from '../api/printers'
import { t } from '../i18n'
import { partsOf } from './printer-fields'

export interface Option {
  value: string
  label: string
}

export const methodsOf = ({ method }: Partial<PhotoPrinter> = {}): string[] =>
  Array.isArray(method) ? method.filter(Boolean) : partsOf(method)

/** The cloud's words for the ways to print a photo; nothing for one that is new to this program. */
export const methodLabel = (code: string) =>
  ({
    cy: t('settings.printMethodCy'),
    hdcy: t('settings.printMethodHdcy'),
    hzcy: t('settings.printMethodHzcy'),
  })[code]

export const sizeLabel = ({ photo_size, photo_size_label }: PhotoPrinter) => {
  if (!photo_size) return ''
  const known = { 5: t('settings.photoSize5'), 6: t('settings.photoSize6') }[Number(photo_size)]
  return photo_size_label || known || String(photo_size)
}

/** The sizes come as a list, as a list with labels, or as labels by size. */
export function sizeOptions(sizes: PhotoPrinterOptions['photo_sizes'] | null): Option[] {
  if (typeof sizes !== 'object' || sizes === null) return []
  if (!Array.isArray(sizes)) {
    return Object.entries(sizes).map(([value, label]) => ({ value, label: String(label) }))
  }
  return sizes.map((size) =>
    typeof size === 'object'
      ? { value: String(size.value), label: size.label }
      : { value: String(size), label: `${size}${t('settings.inch')}` },
  )
}
