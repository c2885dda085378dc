import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import type * as Electron from 'electron'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { orGone, type StartOptions, startTerminal, switchFaults } from './program'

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

/** What the simulated PC knows as `cloud.test`. */
const server = http.createServer()
function serve(answer: http.RequestListener) {
  server.removeAllListeners('request').on('request', answer)
}

let shared: Awaited<ReturnType<typeof start>>
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  shared = await start({ env: { SIM_HOSTS: `MAP cloud.test:80 127.0.0.1:${port}` } })
})
afterAll(() => server.close())

/** One program, with a fresh page, for all tests that leave it as they found it. */
async function running() {
  await shared.page.reload()
  return shared
}

test('page and main process exchange plain data and nothing else', async () => {
  const { page } = await running()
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

test('Windows shuts down: each window is told, and no quit comes any more', async () => {
  const { terminal, page } = await start()
  await inMain(page, ({ app }, { window }) => {
    app.on('before-quit', () => console.log('a quit'))
    window.on('session-end', ({ reasons }) => console.log('the end:', ...reasons))
  })
  await terminal.power('shutdown')
  expect(await terminal.exit).toBeNull()
  await terminal.ended
  expect(terminal.output.trim()).toBe('the end: shutdown')
})

test('a second start tells the first one and ends', async () => {
  const { terminal, page } = await running()
  const told = page.evaluate(() => new Promise((resolve) => bridge.onTold(resolve)))
  const second = startTerminal({ entry, pc: terminal.pc, args: ['again'] })
  expect(await second.exit).toBe(0)
  await second.ended
  expect(second.output).toContain('ready though refused')
  expect(await told).toBe('again')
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
})

test('message boxes, the tray and notifications are clicked', async () => {
  const { terminal, page } = await running()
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
})

test('a box is as large as its text, and locks its window like a modal one', async () => {
  const { terminal, page } = await running()
  await page.evaluate(() => {
    document.body.innerHTML = '<button onclick="this.textContent += 1">clicks: </button>'
  })
  const button = page.getByRole('button')
  const boxIsAnswered = inMain(page, ({ dialog }, { window }) =>
    dialog.showMessageBox(window, {
      title: '长',
      message: '很长的说明。'.repeat(200),
      buttons: ['确定'],
    }),
  )
  const box = await terminal.page('message box: 长')
  // A label that Windows has no button for becomes a large link, unless the program objects.
  expect((await terminal.event('message-box', { title: '长' })).links).toEqual(['确定'])
  await button.click()
  expect(
    await box.evaluate(() => [innerWidth, innerHeight, document.documentElement.scrollHeight]),
  ).toEqual([480, expect.any(Number), await box.evaluate(() => innerHeight)])
  await terminal.answer('长', '确定')
  await boxIsAnswered
  await button.click()
  await inMain(page, ({ BrowserWindow }, { window: parent }) => {
    new BrowserWindow({ parent, modal: true }).loadURL('data:text/html,<title>modal</title>')
  })
  const modal = await terminal.page('modal')
  await button.click()
  await orGone(modal.evaluate(() => window.close()))
  await terminal.event('window-closed')
  await button.click()
  expect(await button.textContent()).toBe('clicks: 11')
})

test('without a screen the windows are seen and clicked from elsewhere', async () => {
  const { terminal, page } = await start({ env: { SIM_SCREEN_PORT: '0' } })
  await page.evaluate(() => {
    document.body.innerHTML = '<textarea style="position: fixed; inset: 0"></textarea>'
  })
  const { address } = await terminal.event('remote-screen')
  const seen = () => fetch(`${address}/windows`).then((reply) => reply.json())
  await expect.poll(seen).toMatchObject([{ title: 'fixture', minimized: false }])
  const window = `${address}/${(await seen())[0].id}`
  const picture = await fetch(`${window}.png`).then((reply) => reply.arrayBuffer())
  expect(Buffer.from(picture).toString('latin1', 1, 4)).toBe('PNG')
  const deeds = [
    { do: 'click', x: 100, y: 100 },
    ...['a', 'B', 'Enter'].map((key) => ({ do: 'press', key })),
    { do: 'type', text: '印' },
  ]
  for (const deed of deeds) await fetch(window, { method: 'POST', body: JSON.stringify(deed) })
  expect(await page.getByRole('textbox').inputValue()).toBe('aB\n印')
})

test('every window has the platform’s menu, until the program wants none', async () => {
  const { terminal, page } = await start()
  await page.keyboard.press('Control+Shift+I')
  await terminal.event('developer-tools')
  await page.keyboard.press('Alt')
  await terminal.click('menu: fixture', 'Toggle Developer Tools')
  const isOpen = () => inMain(page, (_, { window }) => window.webContents.isDevToolsOpened())
  await expect.poll(isOpen).toBe(false)
  await inMain(page, ({ Menu }) => Menu.setApplicationMenu(null))
  await page.keyboard.press('Control+Shift+I')
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)))
  expect(await isOpen()).toBe(false)
})

test('a relaunched program finds what its page has stored', async () => {
  const { terminal, page } = await start()
  const first = await terminal.event('start')
  await page.evaluate(() => localStorage.setItem('login', 'kept'))
  // What a busy browser has only just heard can be lost with it.
  const store = path.join(terminal.pc.root, 'desktop/browser/Default/Local Storage/leveldb')
  const isOnDisk = (name: string) => fs.readFileSync(path.join(store, name)).includes('login')
  await expect.poll(() => fs.readdirSync(store).some(isOnDisk)).toBe(true)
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
})

test('the program decides what a page may load', async () => {
  const asked: (string | undefined)[] = []
  serve((request, response) => {
    asked.push(request.url)
    if (request.url === '/away') response.writeHead(302, { location: '/outside' })
    else response.setHeader('content-type', 'text/html')
    response.end(`<title>${request.url}</title><script>globalThis.ran = 1</script>`)
  })
  const { terminal, page } = await running()
  const failure = await inMain(page, async ({ BrowserWindow, session }, { events }) => {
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
    webContents.on('will-redirect', (event) => {
      event.preventDefault()
      events.push('redirect')
    })
    const failure = await window.loadURL('http://nowhere.test/').catch((error) => error.errno)
    await window.loadURL('http://cloud.test/first')
    return failure
  })
  expect(failure).toBe(-105)
  const first = await terminal.page('/first')
  expect(await first.evaluate(() => 'ran' in globalThis)).toBe(false)
  for (const address of ['/outside', '/away']) {
    await first.evaluate((address) => {
      location.href = address
    }, address)
  }
  await expect.poll(() => inMain(page, (_, { events }) => events)).toEqual(['redirect'])
  await first.evaluate(() => void setTimeout(open, 0, '/inside'))
  await first.waitForURL('**/inside')
  expect(asked).toEqual(['/first', '/away', '/inside'])
  await inMain(page, ({ BrowserWindow, session }, { window }) => {
    session.defaultSession.webRequest.onHeadersReceived(null)
    for (const other of BrowserWindow.getAllWindows()) if (other !== window) other.destroy()
  })
})

test('a failing frame, a permission and a link out of the web are told to the program', async () => {
  const { terminal, page } = await start()
  await inMain(page, ({ session }, { window }) => {
    window.webContents.on('did-fail-load', (_event, code, _text, url, isMainFrame) =>
      window.webContents.send('told', [code, url, isMainFrame]),
    )
    session.defaultSession.setPermissionRequestHandler((_contents, permission, answer) =>
      answer(permission === 'geolocation'),
    )
  })
  const failure = await page.evaluate(() => {
    document.body.innerHTML = '<iframe src="http://nowhere.test/"></iframe>'
    return new Promise((resolve) => bridge.onTold(resolve))
  })
  expect(failure).toEqual([-105, 'http://nowhere.test/', false])

  const states = () =>
    page.evaluate(async () => {
      const names = ['geolocation', 'clipboard-read'] as PermissionName[]
      const found = await Promise.all(names.map((name) => navigator.permissions.query({ name })))
      return found.map(({ state }) => state)
    })
  await expect.poll(states).toEqual(['granted', 'denied'])

  const follow = (address: string) =>
    page.evaluate((address) => {
      location.href = address
    }, address)
  await follow('ms-settings:display')
  await terminal.event('external-link-refused', { url: 'ms-settings:display' })
  await inMain(page, ({ session }) => session.defaultSession.setPermissionRequestHandler(null))
  await follow('ms-settings:sound')
  await terminal.event('address-opened', { url: 'ms-settings:sound' })
})

test('downloads follow their addresses and end as told', async () => {
  serve((request, response) => {
    if (request.url === '/old') response.writeHead(302, { location: '/new' })
    response.end('content')
  })
  const { terminal, page } = await running()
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
  switchFaults(terminal.pc, {})

  // A page's download asks the operator where it goes, as long as the program does not say it.
  await page.evaluate(() => {
    const url = URL.createObjectURL(new Blob(['made by the page']))
    Object.assign(document.createElement('a'), { href: url, download: '日志.csv' }).click()
  })
  await terminal.click('save as: 日志.csv', '保存')
  const file = path.join(terminal.pc.profile, 'Downloads/日志.csv')
  await terminal.event('download', { file, state: 'completed' })
  expect(fs.readFileSync(file, 'utf8')).toBe('made by the page')
})
