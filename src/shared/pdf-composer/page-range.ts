interface PageRange {
  first: number
  last: number
}

/** No document is that long, but a mistyped number is. */
export const MOST_PAGES = 1_000_000

/** What a text such as "2,4-5" selects, in its order; what is no number selects nothing. */
export function readPageRanges(text: string | null | undefined): PageRange[] {
  return (text ?? '').split(',').flatMap((piece) => {
    const [from = '', to = from] = piece.split('-')
    const first = readNumber(from)
    const last = readNumber(to)
    return first !== undefined && last !== undefined && first <= last ? { first, last } : []
  })
}

/**
 * The pages one by one, counted from 0. Of what lies beyond the end of the document one page at most is
 * named in each range, so that a range of millions of pages costs nothing.
 */
export function pagesOf(ranges: PageRange[], pageCount = MOST_PAGES): number[] {
  return ranges.flatMap(({ first, last }) => {
    const end = Math.min(last, Math.max(first, pageCount))
    return Array.from({ length: end - first + 1 }, (_, index) => first + index - 1)
  })
}

function readNumber(text: string): number | undefined {
  const digits = /^\s*\+?(\d+)/.exec(text)?.[1]
  return digits === undefined ? undefined : Number(digits)
}
