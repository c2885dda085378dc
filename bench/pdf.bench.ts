import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { PDFDocument } from '@cantoo/pdf-lib'
import { makeFile } from '../sim/cloud/order-files/kinds'
import { PdfWorkerHost } from '../src/modules/pdf-worker/host'
import { PdfThread } from '../src/modules/pdf-worker/pdf-thread'
import { appendPages, arrangePages, repeat } from '../src/shared/pdf-composer/arrange'
import { openPdf } from '../src/shared/pdf-composer/open-pdf'
import { PrintDocument } from '../src/shared/pdf-composer/print-document'
import { longestBlock, timed } from './store.bench'

const ROUNDS = 21

/** What the documents of an order cost on their way to paper, beside the bare PDF library. */
export async function benchPdf(): Promise<string[]> {
  const source = await letter(100)
  const works: [title: string, ours: Work, bare: Work][] = [
    ['a merge of 100 pages', merge(1), bareMerge(1)],
    ['a merge of ten copies', merge(10), bareMerge(10)],
    ['four pages to a sheet', fourUp, bareFourUp],
  ]
  const lines: string[] = []
  for (const [title, ours, bare] of works) {
    const runs = { ours: [] as Run[], bare: [] as Run[] }
    // In turns, so that both meet the same computer.
    for (let round = 0; round < ROUNDS; round++) {
      runs.ours.push(await run(ours, source))
      runs.bare.push(await run(bare, source))
    }
    lines.push(`${title}: ${median(runs.ours)}; the bare library ${median(runs.bare)}`)
  }
  return [...lines, await benchLook()]
}

type Work = (pdf: Uint8Array) => Promise<Uint8Array | undefined>

interface Run {
  time: number
  /** of the result, in sizes of the source */
  size: number
}

async function run(work: Work, source: Uint8Array): Promise<Run> {
  let size = 0
  const time = await timed(async () => {
    size = ((await work(source))?.length ?? 0) / source.length
  })
  return { time, size }
}

function median(runs: Run[]) {
  const { time = 0, size = 0 } = runs.sort((a, b) => a.time - b.time)[runs.length >> 1] ?? {}
  return `${time.toFixed(0)} ms and ${size.toFixed(2)} times the source`
}

/** Written pages with a letterhead, as offices send them. */
async function letter(pages: number) {
  const pdf = await PDFDocument.load(await makeFile('document', { pages }))
  const head = await pdf.embedJpg(await makeFile('photo'))
  for (const page of pdf.getPages()) page.drawImage(head, { x: 400, y: 700, width: 90, height: 60 })
  return pdf.save()
}

const merge =
  (copies: number): Work =>
  async (pdf) => {
    const merged = new PrintDocument()
    const source = await openPdf(pdf)
    appendPages(merged, merged.open(source), repeat(source.getPageIndices(), copies))
    return merged.save()
  }

const fourUp: Work = async (pdf) => (await arrangePages(pdf, { shrink: '4-1' }))?.save()

/** The library at its best: it reads and writes in one go, and gets all pages in one call. */
const inOneGo = Number.POSITIVE_INFINITY
const load = (pdf: Uint8Array) =>
  PDFDocument.load(pdf, { parseSpeed: inOneGo, updateMetadata: false })

const bareMerge =
  (copies: number): Work =>
  async (pdf) => {
    const merged = await PDFDocument.create()
    const source = await load(pdf)
    const pages = await merged.copyPages(source, repeat(source.getPageIndices(), copies))
    for (const page of pages) merged.addPage(page)
    return merged.save({ objectsPerTick: inOneGo })
  }

const bareFourUp: Work = async (pdf) => {
  const sheets = await PDFDocument.create()
  const pages = await sheets.embedPages((await load(pdf)).getPages())
  for (const [index, page] of pages.entries()) {
    const sheet = index % 4 ? sheets.getPage(sheets.getPageCount() - 1) : sheets.addPage([595, 842])
    const place = { x: (index % 2) * 297.5, y: index % 4 < 2 ? 421 : 0 }
    sheet.drawPage(page, { ...place, width: 297.5, height: 421 })
  }
  return sheets.save({ objectsPerTick: inOneGo })
}

/** How long the program can do nothing else while somebody looks into 100 MB. */
async function benchLook() {
  const file = path.join(os.tmpdir(), 'bench-100-mb.pdf')
  fs.writeFileSync(file, await makeFile('huge'))
  const host = new PdfWorkerHost()
  // As when the order came in.
  host.ensureStarted()
  const worker = await longestBlock(() => host.validatePdf(file))
  host.dispose()
  const thread = await longestBlock(() => new PdfThread().validatePdf(file))
  fs.rmSync(file)
  const blocked = [worker, thread].map((time) => `${time.toFixed(0)} ms`)
  return `a look into 100 MB holds up the program for ${blocked[0]}; without a worker ${blocked[1]}`
}
