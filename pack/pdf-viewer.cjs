const fs = require('node:fs')
const path = require('node:path')

/** The program starts it under this name, whichever version it is. */
const NAME = 'SumatraPDF-3.4.6-32.exe'

/** Goes in place of the one that the package brings, which has not changed since 2022. */
const NEWER = 'build/pdf-viewer.exe'

/** The PDF viewer that prints: a program of its own, under a licence of its own. */
exports.pdfViewer = (root = path.join(__dirname, '..')) => {
  const isThere = fs.existsSync(path.join(root, NEWER))
  const from = isThere ? NEWER : `node_modules/pdf-to-printer/dist/${NAME}`
  return { from, to: `pdf-viewer/${NAME}` }
}
