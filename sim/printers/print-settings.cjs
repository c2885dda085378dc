// The text behind -print-settings, as the viewer reads it.
const { paperAsLargeAs } = require('./sheets.cjs')

const words = {
  color: ['colour', 'color'],
  monochrome: ['colour', 'monochrome'],
  simplex: ['sides', 'simplex'],
  duplex: ['sides', 'duplex'],
  duplexlong: ['sides', 'duplex'],
  duplexshort: ['sides', 'duplexshort'],
  noscale: ['scale', 'noscale'],
  shrink: ['scale', 'shrink'],
  fit: ['scale', 'fit'],
  portrait: ['orientation', 'portrait'],
  landscape: ['orientation', 'landscape'],
  even: ['only', 'even'],
  odd: ['only', 'odd'],
}
const VIEWER_PAPERS = 'A2 A3 A4 A5 A6 letter legal tabloid statement'.split(' ')
/** Windows' numbers: it knows these two by nothing else. */
const NUMBERED_PAPERS = { 12: 'B4', 13: 'B5' }

/**
 * @param {string} text
 * @param {{ papers: string[], trays: string[], colour: boolean }} setup the printer
 * @param {{ width: number, height: number }[]} pages of the document
 */
function readSettings(text, setup, pages) {
  const pageCount = pages.length
  const numbered = Object.values(NUMBERED_PAPERS)
  const papers = [...setup.papers.filter((name) => !numbered.includes(name)), ...VIEWER_PAPERS]
  const told = {}
  const ranges = []
  const ignored = []
  for (const part of text.split(',').map((piece) => piece.trim())) {
    const word = words[part.toLowerCase()]
    const [, copies] = /^(\d+)x$/i.exec(part) ?? []
    const [, first, dash, last] = /^(\d+)(-(\d*))?$/.exec(part) ?? []
    const [, kind] = /^paperkind=(\d+)$/i.exec(part) ?? []
    const paper = NUMBERED_PAPERS[kind] ?? find(papers, /^paper=(.+)$/i.exec(part))
    const tray = find(setup.trays, /^bin=(.+)$/i.exec(part))
    if (word) told[word[0]] = word[1]
    else if (copies) told.copies = Math.max(1, Number(copies))
    else if (first) ranges.push([Number(first), dash ? Number(last || pageCount) : Number(first)])
    else if (paper) told.paper = paper
    else if (tray) told.tray = tray
    // The viewer says nothing about what it does not know.
    else if (part) ignored.push(part)
  }
  const { only, ...settings } = told
  return {
    copies: 1,
    colour: setup.colour ? 'color' : 'monochrome',
    sides: 'simplex',
    scale: 'shrink',
    paper: paperAsLargeAs(setup.papers, pages[0]) ?? setup.papers[0],
    ...settings,
    pageNumbers: selectPages(ranges, pageCount, only),
    ...(ignored.length ? { ignored } : {}),
  }
}

const find = (known, option) =>
  option && known.find((name) => name.toLowerCase() === option[1].toLowerCase())

function selectPages(ranges, pageCount, only) {
  const pages = (ranges.length ? ranges : [[1, pageCount]]).flatMap(([first, last]) => {
    const step = first <= last ? 1 : -1
    return Array.from({ length: Math.abs(last - first) + 1 }, (_, at) => first + at * step)
  })
  const isMeant = (page) => !only || page % 2 === (only === 'odd' ? 1 : 0)
  return pages.filter((page) => page >= 1 && page <= pageCount && isMeant(page))
}

module.exports = { readSettings }
