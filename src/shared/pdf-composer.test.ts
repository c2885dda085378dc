import { describe, expect, test } from 'vitest'
import { type FileKind, makeFile } from '../../sim/cloud/order-files/kinds'
import { readSheets } from '../../sim/cloud/order-files/read-sheets'
import { PdfComposer } from './pdf-composer'

const composer = new PdfComposer()

/** The numbers of the pages on each sheet. */
const pagesOn = async (pdf: Uint8Array) =>
  (await readSheets(pdf)).map(({ pages }) => pages.map(({ page }) => page))

describe('the pages that a text selects', () => {
  const texts: [text: string, pages: number[]][] = [
    ['2,4-5', [2, 4, 5]],
    [' 3 ,1, 1 ', [3, 1, 1]],
    ['2 - 2', [2]],
    ['+2a,1.5', [2, 1]],
    ['1-2-3', [1, 2]],
    ['0-2', [0, 1, 2]],
    ['5-3,x,-3,3-,', []],
    ['', []],
  ]
  test.each(texts)('%j', (text, pages) => {
    expect(composer.parsePageRange(text).map((page) => page + 1)).toEqual(pages)
  })

  const selections: [text: string, pages: number[]][] = [
    ['4,2-3,2', [4, 2, 3, 2]],
    ['0-2', [1, 2]],
    ['5-9', [5]],
    ['4-999999999999', [4, 5]],
    ['7-9', []],
    ['0', []],
  ]
  test.each(selections)('%j of five', async (text, pages) => {
    const five = await makeFile('document', { pages: 5 })
    expect((await pagesOn(await composer.extractPages(five, text))).flat()).toEqual(pages)
  })
})

test('a document that is what was ordered is not even opened', async () => {
  const pdf = Buffer.from('no document')
  for (const unchanged of [
    composer.extractPages(pdf, 'x'),
    composer.duplicatePages(pdf, 1),
    composer.duplicatePages(pdf, 0),
    composer.shrinkPages(pdf, '0', 'A4'),
    composer.shrinkPages(pdf, '', 'A4'),
    composer.composeFinalPdf(pdf),
  ]) {
    expect(await unchanged).toBe(pdf)
  }
})

test('copies follow each other, then share sheets, behind the cover', async () => {
  const three = await makeFile('document', { pages: 3 })
  const cover = await makeFile('document', { pages: 1 })
  expect(await pagesOn(await composer.duplicatePages(three, 2))).toEqual([
    [1],
    [2],
    [3],
    [1],
    [2],
    [3],
  ])
  const final = await composer.composeFinalPdf(three, cover, '2-3,1', '2-1', 'A4', 2)
  expect(await pagesOn(final)).toEqual([[1], [2, 3], [1, 2], [3, 1]])
  const none = await composer.extractPages(three, '9')
  expect(await pagesOn(await composer.shrinkPages(none, '4-1', 'A4'))).toEqual([])
})

describe('several pages to a sheet', () => {
  /** Each page with the corner and the size that it has in its cell. */
  const cases: [kind: FileKind, pages: number, shrink: string, paper: string, sheets: string[]][] =
    [
      ['document', 2, '2-1', 'A4', ['595 x 842: 1 0 631 0.50, 2 298 631 0.50']],
      ['document', 3, '3-1', 'a4', ['595 x 842: 1 0 561 0.33, 2 198 561 0.33, 3 397 561 0.33']],
      [
        'document',
        5,
        '4-1',
        'A4',
        [
          '595 x 842: 1 0 842 0.50, 2 298 842 0.50, 3 0 421 0.50, 4 298 421 0.50',
          '595 x 842: 5 0 842 0.50',
        ],
      ],
      [
        'document',
        6,
        '6-1',
        'A3',
        [
          '842 x 1191: 1 0 1092 0.47, 2 281 1092 0.47, 3 561 1092 0.47, 4 0 496 0.47, 5 281 496 0.47, 6 561 496 0.47',
        ],
      ],
      [
        'document',
        8,
        '8-1',
        'A4',
        [
          '595 x 842: 1 0 737 0.25, 2 149 737 0.25, 3 298 737 0.25, 4 446 737 0.25, 5 0 316 0.25, 6 149 316 0.25, 7 298 316 0.25, 8 446 316 0.25',
        ],
      ],
      [
        'document',
        9,
        '9-1',
        'B5',
        [
          '499 x 709: 1 0 708 0.28, 2 166 708 0.28, 3 333 708 0.28, 4 0 472 0.28, 5 166 472 0.28, 6 333 472 0.28, 7 0 236 0.28, 8 166 236 0.28, 9 333 236 0.28',
        ],
      ],
      ['document', 1, '5-1', 'A5', ['420 x 595: 1 0 594 0.71']],
      ['blank', 4, '4-1', 'A4', ['595 x 842: 1 0 842 0.50, 3 0 421 0.50']],
      [
        'rotated',
        4,
        '4-1',
        'A4',
        ['595 x 842: 1 0 737 0.35, 2 298 842 0.50, 3 0 316 0.35, 4 298 421 0.50'],
      ],
      [
        'odd-sizes',
        5,
        '6-1',
        'A4',
        ['595 x 842: 1 0 772 0.24, 2 198 701 0.33, 3 397 691 0.78, 4 80 421 0.17, 5 198 351 0.33'],
      ],
      ['encrypted', 2, '2-1', 'A4', ['595 x 842: 1 0 631 0.50, 2 298 631 0.50']],
    ]
  test.each(cases)('%s, %i pages, %s on %s', async (kind, pages, shrink, paper, expected) => {
    const pdf = await composer.shrinkPages(await makeFile(kind, { pages }), shrink, paper)
    const sheets = await readSheets(pdf)
    const seen = sheets.map(({ width, height, pages }) => {
      const places = pages.map(({ page, x, y, scale, turned }) =>
        [page, Math.round(x), Math.round(y), scale.toFixed(2), turned || ''].join(' ').trim(),
      )
      return `${width} x ${height}: ${places.join(', ')}`
    })
    expect(seen).toEqual(expected)
  })
})
