import http from 'node:http'
import type { AddressInfo } from 'node:net'
import type * as Electron from 'electron'
import type { Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { type StartOptions, startTerminal, switchFaults } from './program'

interface State {
  window: Electron.BrowserWindow
  events: string[]
}
interface Bridge {
  run(source: string, args: unknown[]): Promise<unknown>
  echo(value: unknown): Promise<unknown>
  onTold(callback: (value: unknown) => void): () => void
}
declare const bridge: Bridge

const entry = 'tests/fixtures/desktop-program.cjs'

async function start(options: StartOptions = {}) {
  const terminal = startTerminal({ entry, ...options })
  return { terminal, page: await terminal.page('fixture') }
}

/** Runs a function in the program's main process. */
function inMain<T, A extends unknown[]>(
  page: Page,
  run: (electron: typeof Electron, state: State, ...args: A) => T,
  ...args: A
) {
  return page.evaluate(([source, args]) => bridge.run(source, args), [
    `${run}`,
    args,
  ] as const) as Promise<Awaited<T>>
}

const servers: http.Server[] = []
afterEach(() => servers.splice(0).map((server) => server.close()))

/** A server that the simulated PC knows as `cloud.test`. */
async function serve(answer: http.RequestListener) {
  const server = http.createServer(answer).listen(0, '127.0.0.1')
  servers.push(server)
  await new Promise((resolve) => server.once('listening', resolve))
  return { SIM_HOSTS: `MAP cloud.test:80 127.0.0.1:${(server.address() as AddressInfo).port}` }
}

test('page and main process exchange plain data and nothing else', async () => {
  const { terminal, page } = await start()
  const exchanged = await page.evaluate(async () => {
    const value = {
      none: undefined,
      time: new Date(5),
      bytes: new Uint8Array([1, 2]),
      list: [Number.NaN],
    }
    const told: unknown[] = []
    const stop = bridge.onTold((item) => told.push(item))
    const tell = `(_, { window }, value) => window.webContents.send('told', value)`
    await bridge.run(tell, ['heard'])
    stop()
    await bridge.run(tell, ['too late'])
    const failure = (work: () => Promise<unknown>) =>
      Promise.resolve()
        .then(work)
        .then(String, (error) => error.message)
    return {
      same: (await bridge.echo(value)) as typeof value,
      told,
      failed: await failure(() => bridge.run(`() => { throw new Error('no') }`, [])),
      proxy: await failure(() => bridge.echo(new Proxy({}, {}))),
      node: [typeof (globalThis as { require?: unknown }).require, typeof process],
    }
  })
  expect(exchanged).toEqual({
    same: { none: undefined, time: new Date(5), bytes: new Uint8Array([1, 2]), list: [Number.NaN] },
    told: ['heard'],
    failed: "Error invoking remote method 'run': Error: no",
    proxy: 'An object could not be cloned.',
    node: ['undefined', 'undefined'],
  })
  await expect(
    inMain(page, ({ BrowserWindow }) => (BrowserWindow as unknown as { foo(): void }).foo()),
  ).rejects.toThrow('the simulated desktop has no BrowserWindow.foo yet')
  await terminal.stop()
})

test('a quit asks the program, each window and the program again, and anyone can refuse', async () => {
  const { terminal, page } = await start()
  const refused = await inMain(page, ({ app }, { window, events }) => {
    let refusing = true
    const ask = (name: string) => (event: Electron.Event) => {
      events.push(name)
      if (refusing) event.preventDefault()
    }
    app.on('before-quit', ask('before-quit'))
    app.quit()
    refusing = false
    window.on('close', ask('close'))
    window.on('closed', () => events.push('closed'))
    app.on('will-quit', ask('will-quit'))
    app.on('window-all-closed', () => events.push('window-all-closed'))
    window.once('close', (event) => event.preventDefault())
    app.quit()
    return [...events]
  })
  expect(refused).toEqual(['before-quit', 'before-quit', 'close'])
  await inMain(page, ({ app }) => app.quit()).catch(() => {}) // the answer may come too late
  expect(await terminal.exit, terminal.output).toBe(0)
  await terminal.ended
  expect(terminal.output.trim()).toBe(
    'before-quit before-quit close before-quit close closed will-quit',
  )
})

test('a second start tells the first one and ends', async () => {
  const { terminal, page } = await start()
  const told = page.evaluate(() => new Promise((resolve) => bridge.onTold(resolve)))
  const second = startTerminal({ entry, pc: terminal.pc, args: ['again'] })
  expect(await second.exit).toBe(0)
  await second.ended
  expect(second.output).toContain('ready though refused')
  expect(await told).toBe('again')
  await terminal.stop()
})

test('a crashed page is reported, and its window can load again', async () => {
  const { terminal, page } = await start()
  await inMain(page, ({ app }, { window }) => {
    app.on('render-process-gone', (_event, contents, { reason }) => {
      if (contents === window.webContents && contents.isCrashed())
        window.loadURL(`data:text/html,<title>${reason}`)
    })
  })
  await terminal.crash(page)
  await terminal.page('crashed')
  await terminal.stop()
})

test('message boxes, the tray and notifications are clicked', async () => {
  const { terminal, page } = await start()
  const answer = inMain(page, ({ dialog }, { window }) =>
    dialog.showMessageBox(window, {
      title: '退出',
      message: '确定退出吗？',
      buttons: ['确定', '取消'],
    }),
  )
  await terminal.answer('退出', '取消')
  expect(await answer).toMatchObject({ response: 1 })

  const clicks = inMain(page, async ({ Tray, Menu, Notification, nativeImage }) => {
    const clicks: string[] = []
    const tray = new Tray(nativeImage.createEmpty())
    tray.setToolTip('<b>印坊</b>')
    await new Promise<void>((resolve) => {
      tray.setContextMenu(
        Menu.buildFromTemplate([{ label: '显示', click: () => resolve(void clicks.push('显示')) }]),
      )
      tray.on('click', () => clicks.push('icon'))
    })
    const notification = new Notification({ title: '订单', body: '新订单', silent: true })
    await new Promise<void>((resolve) => {
      notification.on('click', () => resolve(void clicks.push('订单')))
      notification.show()
    })
    tray.destroy()
    return clicks
  })
  await terminal.clickTray()
  await terminal.clickTray('显示')
  await terminal.clickNotification('订单')
  expect(await clicks).toEqual(['icon', '显示', '订单'])
  await terminal.stop()
})

test('a relaunched program finds what its page has stored', async () => {
  const { terminal, page } = await start()
  const first = await terminal.event('start')
  await page.evaluate(() => localStorage.setItem('login', 'kept'))
  await inMain(page, ({ app }) => {
    app.relaunch()
    app.exit(3)
  }).catch(() => {})
  expect(await terminal.exit).toBe(3)
  expect((await terminal.event('start')).pid).not.toBe(first.pid)
  const again = await terminal.page('fixture')
  expect(await again.evaluate(() => localStorage.getItem('login'))).toBe('kept')
  await inMain(again, ({ session }) => session.defaultSession.clearStorageData())
  expect(await again.evaluate(() => localStorage.length)).toBe(0)
  await terminal.stop()
})

test('the program decides what a page may load', async () => {
  const asked: (string | undefined)[] = []
  const env = await serve((request, response) => {
    asked.push(request.url)
    response.setHeader('content-type', 'text/html')
    response.end(`<title>${request.url}</title><script>globalThis.ran = 1</script>`)
  })
  const { terminal, page } = await start({ env })
  const failure = await inMain(page, async ({ BrowserWindow, session }) => {
    session.defaultSession.webRequest.onHeadersReceived(({ responseHeaders }, answer) =>
      answer({
        responseHeaders: { ...responseHeaders, 'Content-Security-Policy': ["script-src 'none'"] },
      }),
    )
    const window = new BrowserWindow({ show: false })
    const { webContents } = window
    webContents.setWindowOpenHandler(({ url }) => {
      void window.loadURL(url)
      return { action: 'deny' }
    })
    webContents.on('will-navigate', (event, url) => {
      if (url.endsWith('/outside')) event.preventDefault()
    })
    const failure = await window.loadURL('http://nowhere.test/').catch((error) => error.errno)
    await window.loadURL('http://cloud.test/first')
    return failure
  })
  expect(failure).toBe(-105)
  const first = await terminal.page('/first')
  expect(await first.evaluate(() => 'ran' in globalThis)).toBe(false)
  await first.evaluate(() => {
    location.href = '/outside'
  })
  await first.evaluate(() => void setTimeout(open, 0, '/inside'))
  await first.waitForURL('**/inside')
  expect(asked).toEqual(['/first', '/inside'])
  await terminal.stop()
})

test('downloads follow their addresses and end as told', async () => {
  const env = await serve((request, response) => {
    if (request.url === '/old') response.writeHead(302, { location: '/new' })
    response.end('content')
  })
  const { terminal, page } = await start({ env })
  const download = () =>
    inMain(page, ({ app, session }) => {
      const target = `${app.getPath('downloads')}/file.txt`
      return new Promise<unknown>((resolve) => {
        session.defaultSession.once('will-download', (_event, item) => {
          item.setSavePath(target)
          item.once('done', (_event, state) =>
            resolve([state, ...item.getURLChain(), item.getReceivedBytes()]),
          )
        })
        session.defaultSession.downloadURL('http://cloud.test/old')
      })
    })
  const chain = ['http://cloud.test/old', 'http://cloud.test/new', 7]
  expect(await download()).toEqual(['completed', ...chain])
  switchFaults(terminal.pc, { download: 'interrupted' })
  expect(await download()).toEqual(['interrupted', ...chain])
  await terminal.stop()
})
