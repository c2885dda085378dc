/**
 * Chromium prepares an address bar for each window, and a process for the next page. Nobody sees either
 * here, and together they cost a start more than the program's own page.
 */
const UNSEEN = [
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxPopup',
  'WebUIOmniboxFullPopup',
  'SpareRendererForSitePerProcess',
]

/** Options of a Chromium that shows pages and nothing else; it heeds only the last list of each kind. */
export const leanOptions = ({ without = [] as string[], also = [] as string[] } = {}) => [
  `--disable-features=${[...UNSEEN, ...without].join(',')}`,
  `--enable-features=${['NetworkServiceInProcess2', ...also].join(',')}`,
  // The simulated hosts are on this machine, whatever leads out of a company's network.
  '--proxy-server=direct://',
]
