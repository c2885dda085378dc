import type { MessageKey } from '../../src/i18n/catalogue-keys'
import type { OrderItem } from '../../src/shared/records/print-task'
import { t } from '../i18n'

const names: Record<string, MessageKey> = {
  '2-1': 'print.formatShrink.twoInOne',
  '3-1': 'print.formatShrink.threeInOne',
  '4-1': 'print.formatShrink.fourInOne',
  '6-1': 'print.shrink6Combined',
  '8-1': 'print.shrink8Combined',
  '9-1': 'print.shrink9Combined',
  '16-1': 'print.shrink16Combined',
}

/** How many pages of a document share a sheet, in words. */
export function formatShrink(shrink?: string | number): string {
  if (!shrink || shrink === '0') return t('print.formatShrink.noShrink')
  const name = names[shrink]
  return name ? t(name) : t('print.shrinkCombined', { shrink })
}

/** The sheets that a document of so many pages takes. */
export function calcShrinkPages(
  pages: number | string | undefined,
  shrink?: string | number,
  copies: number | string = 1,
): number {
  const perSheet = Number(/^(\d+)-/.exec(String(shrink ?? ''))?.[1]) || 1
  return Math.ceil((Number(pages || 0) * Number(copies)) / perSheet)
}

/** Several-up printing writes the number of its sheets over the number of pages when it begins. */
export function sheetsOf({ page_total, shrink, copy_num, print_started_time }: OrderItem): number {
  const isSeveralUp = shrink && shrink !== '0'
  if (isSeveralUp && print_started_time) return Number(page_total)
  return calcShrinkPages(page_total, shrink, copy_num || 1)
}
