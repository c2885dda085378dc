// The sheets of paper: how large they are, and what of a page lies beyond them.

const millimetres = {
  A2: [420, 594],
  A3: [297, 420],
  A4: [210, 297],
  A5: [148, 210],
  A6: [105, 148],
  B4: [257, 364],
  B5: [182, 257],
  letter: [216, 279],
  legal: [216, 356],
  tabloid: [279, 432],
  statement: [140, 216],
  '5寸': [89, 127],
  '6寸': [102, 152],
}
/** In points. Pages end in white: that much may be missing of them. */
const WHITE_EDGE = 18

const sheetOf = (paper) => millimetres[paper]?.map((side) => (side / 25.4) * 72)

const sides = ({ width, height }) => [Math.min(width, height), Math.max(width, height)]

/** @param {string[]} papers @param {{ width: number, height: number }} page */
const paperAsLargeAs = (papers, page) =>
  papers.find((paper) => {
    const sheet = sheetOf(paper)
    return sheet && sides(page).every((side, at) => Math.abs(side - sheet[at]) < WHITE_EDGE / 2)
  })

/**
 * The viewer turns the sheet as the page lies, and lays the page at its upper left corner.
 * @param {string} paper @param {{ width: number, height: number }} page
 * @returns {number} percent of the page; 0 also for a paper that nobody knows here
 */
function percentLost(paper, page) {
  const sheet = sheetOf(paper)
  if (!sheet) return 0
  const kept = sides(page).map((side, at) => (side > sheet[at] + WHITE_EDGE ? sheet[at] / side : 1))
  return Math.round(100 * (1 - kept[0] * kept[1]))
}

module.exports = { paperAsLargeAs, percentLost }
