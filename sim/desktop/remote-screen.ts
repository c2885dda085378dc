import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { note } from './log'
import { openWindows } from './open-windows'
import type { Page } from './page'
import { type Input, passOn } from './remote-input'
import { remoteScreenPage } from './remote-screen-page'
import { systemPages } from './system-page'

/** What a window's frame and its button on the taskbar offer. */
interface Frame {
  minimize(): void
  restore(): void
  close(): void
  focus(): void
}

interface Seen {
  id: string
  title: string
  page(): Promise<Page>
  minimized?: boolean
  /** what Windows itself shows has none */
  frame?: Frame
}

/** Windows in the tray are not there to be seen. */
const everythingSeen = (): Seen[] => [
  ...[...openWindows]
    .filter((window) => window.isOnTaskbar || window.isVisible())
    .map((window) => ({
      id: `window-${window.id}`,
      title: window.getTitle(),
      page: () => window.page,
      minimized: window.isMinimized(),
      frame: window,
    })),
  ...[...systemPages].map(({ id, title, page, ready }) => ({
    id: `system-${id}`,
    title,
    // A page that still loads gives no picture, and its browser no answer.
    page: () => ready.then(() => page),
  })),
]

/** Shows the windows of a PC without a screen in a browser elsewhere, and passes on what is done there. */
export function serveScreen(port: number) {
  const server = http.createServer((request, response) => {
    answer(request, response).catch((error) => response.writeHead(500).end(String(error)))
  })
  server.on('error', (error) => console.error('[Desktop] its windows cannot be shown:', error))
  server.on('listening', () => {
    const { port } = server.address() as AddressInfo
    note('remote-screen', { address: `http://localhost:${port}` })
  })
  server.listen(port, '127.0.0.1').unref()
}

async function answer(request: http.IncomingMessage, response: http.ServerResponse) {
  const [, id, isPicture] = /^\/([\w-]*)(\.png)?/.exec(request.url ?? '') ?? []
  const give = (type: string, content: string | Buffer) =>
    void response.setHeader('content-type', type).end(content)
  if (!id) return give('text/html; charset=utf-8', remoteScreenPage)
  if (id === 'windows') {
    const list = everythingSeen().map(({ frame, page, ...seen }) => ({
      ...seen,
      hasFrame: !!frame,
    }))
    return give('application/json', JSON.stringify(list))
  }
  const seen = everythingSeen().find((one) => one.id === id)
  if (!seen) return void response.writeHead(404).end('not on the screen')
  const page = await seen.page()
  if (isPicture) {
    const { data } = await page.send('Page.captureScreenshot')
    return give('image/png', Buffer.from(data, 'base64'))
  }
  const deed = (await json(request)) as Input | { frame: keyof Frame }
  if ('frame' in deed) seen.frame?.[deed.frame]()
  else {
    if (deed.do === 'click') seen.frame?.focus()
    await passOn(deed, page)
  }
  response.end()
}
