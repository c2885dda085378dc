import fs from 'node:fs'
import type { IncomingMessage } from 'node:http'
import path from 'node:path'
import { html, json, type Reply, reply } from '../cloud/replies'
import { readBody } from '../cloud/request-body'
import { openPort } from '../cloud/web-server'
import type { ShopPc } from '../pc'
import { changePrinter, printOut } from '.'
import type { InstalledPrinter } from './fresh'
import { shopPrinters, takeOut } from './print-system.cjs'
import { shopPage } from './shop-page'
import { testPages } from './test-page'

/** How often paper comes out while no program asks for the printers. */
const MOVE_ON_MS = 500

type Fields = { printer?: string; file?: string } & Partial<InstalledPrinter>

interface ShopOptions {
  port?: number
  /** what the shop itself calls the printer that Windows knows by this name */
  aliasOf?(name: string): string | undefined
}

/**
 * The shop's printers on a page for a person: what each one does, what came out of it, and its faults.
 * It also keeps the trays filled while nobody else looks.
 */
export async function startPrintShop(pc: ShopPc, { port = 0, aliasOf }: ShopOptions = {}) {
  const answers: Record<string, (fields: Fields) => Reply | Promise<Reply>> = {
    'GET /': () => html(shopPage),
    'GET /printers': () => json(200, shopPrinters(pc.root).map(withPaper)),
    'GET /paper': ({ printer = '', file }) => {
      const found = takeOut(pc.root, printer).find((job) => path.basename(job.file) === file)
      return found ? reply(200, 'application/pdf', fs.readFileSync(found.file)) : json(404, {})
    },
    'POST /change': ({ printer = '', ...change }) => {
      changePrinter(pc, printer, change)
      return json(200, {})
    },
    'POST /test-page': async ({ printer = '' }) => {
      const file = path.join(pc.temp, 'test-page.pdf')
      fs.writeFileSync(file, await testPages())
      await printOut(pc, printer, file)
      return json(200, {})
    },
  }
  const withPaper = (printer: { name: string }) => ({
    ...printer,
    alias: aliasOf?.(printer.name),
    paper: takeOut(pc.root, printer.name).reverse(),
  })

  async function answer(request: IncomingMessage) {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://printers')
    const key = `${request.method} ${pathname}`
    const act = Object.hasOwn(answers, key) ? answers[key] : undefined
    if (!act) return json(404, { error: `unknown; there are: ${Object.keys(answers).join(', ')}` })
    try {
      const fields = { ...Object.fromEntries(searchParams), ...(await readBody(request)) }
      return await act(fields as Fields)
    } catch (error) {
      return json(400, { error: (error as Error).message })
    }
  }

  const server = await openPort(port, {
    async serve(request, response) {
      const { status, type, body } = await answer(request)
      response.writeHead(status, { 'Content-Type': type }).end(body)
    },
    async upgrade(_request, socket) {
      socket.destroy()
    },
  })
  const movingOn = setInterval(() => shopPrinters(pc.root), MOVE_ON_MS)
  return {
    url: `http://127.0.0.1:${server.port}`,
    stop() {
      clearInterval(movingOn)
      return server.close()
    },
  }
}
