import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { type AppBridge, createAppBridge } from './app-bridge'

function openBridge() {
  const main = new EventEmitter()
  const invoke = vi.fn(async (..._sent: unknown[]) => 'reply')
  const send = vi.fn()
  const bridge = createAppBridge({
    invoke,
    send,
    on: (channel, listener) => main.on(channel, listener),
    removeListener: (channel, listener) => main.removeListener(channel, listener),
  })
  /** calls any member with any values, as the page's plain scripts could */
  const call = (name: string, ...values: unknown[]) =>
    (bridge[name as keyof AppBridge] as (...values: unknown[]) => unknown)(...values)
  return { main, invoke, send, bridge, call, members: Object.keys(bridge) }
}

const kebab = (name: string) => name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)

/** Members whose channel does not follow from their name. */
const channels: Record<string, string> = {
  retryJob: 'retry-all-failed-items',
  topJob: 'move-auto-print-task-to-top',
  getUpdateState: 'update-get-state',
  markUpdateUIReady: 'update-ui-ready',
  onOrderItemStatusChanged: 'print-order-item-status-changed',
  onOrderStatusChanged: 'print-order-status-changed',
  onPickupCodeStatusChanged: 'print-pickup-code-status-changed',
  onRecordsUpdated: 'print-records-updated',
  onUpdateFailed: 'update-download-failed',
}

const withUnsubscribe = [
  'onClosePasswordDialog',
  'onAutoPrintQueueUpdated',
  'onNewOrderReceived',
  'onConnectionStatusChanged',
  'onRecordsUpdated',
  'onPrinterHealthStatusChanged',
]

test('each request goes out once on the channel of its name and gives the reply', async () => {
  const { members, call, invoke } = openBridge()
  const requests = members.filter((name) => !/^on[A-Z]|ClosePassword$/.test(name))
  expect([members.length, requests.length]).toEqual([95, 71])
  for (const name of requests) {
    invoke.mockClear()
    expect(await call(name, {})).toBe('reply')
    expect(invoke.mock.calls.map(([channel]) => channel)).toEqual([channels[name] ?? kebab(name)])
  }
})

test.each<[member: string, given: unknown[], sent: unknown[]]>([
  ['minimizeWindow', [{ click: 'event' }], []],
  ['setReinstallBind', ['1700000000000', 'more'], ['1700000000000']],
  ['clearQueueTasks', ['success'], [{ tab: 'success' }]],
  ['writeLocalLog', ['LOGOUT', 'bye'], [{ action: 'LOGOUT', detail: 'bye' }]],
  ['applyColdUpdate', ['C:\\a.exe', '1.5.7'], [{ filePath: 'C:\\a.exe', version: '1.5.7' }]],
  [
    'deleteQueueTask',
    [{ taskId: '1', taskType: 'failed', extra: 1 }],
    [{ taskId: '1', taskType: 'failed' }],
  ],
  [
    'downloadExternalFile',
    [{ url: 'u', filename: 'f', openAfterDone: true, folder: '..' }],
    [{ url: 'u', filename: 'f', openAfterDone: true }],
  ],
])('%s sends what its channel expects', async (member, given, sent) => {
  const { call, invoke } = openBridge()
  await call(member, ...given)
  expect(invoke.mock.calls[0]?.slice(1)).toEqual(sent)
})

test('the close password goes out as a message without a reply', () => {
  const { bridge, send } = openBridge()
  expect([bridge.submitClosePassword(' 12 '), bridge.cancelClosePassword()]).toEqual([
    undefined,
    undefined,
  ])
  expect(send.mock.calls).toEqual([['close-password-submit', ' 12 '], ['close-password-cancel']])
})

test('each subscription hears its own channel, and six can be ended', () => {
  const { main, members, call } = openBridge()
  const subscriptions = members.filter((name) => /^on[A-Z]/.test(name) && name !== 'onEvent')
  expect(subscriptions).toHaveLength(21)
  for (const name of subscriptions) {
    const heard = vi.fn()
    const unsubscribe = call(name, heard)
    const channel = channels[name] ?? kebab(name).slice('on-'.length)
    main.emit(channel, { sender: 'the link' }, 'payload')
    const described = ['onAppClosed', 'onThemeChanged'].includes(name)
    expect(heard.mock.calls).toEqual([described ? [{ type: channel }, 'payload'] : ['payload']])
    expect(typeof unsubscribe).toBe(withUnsubscribe.includes(name) ? 'function' : 'undefined')
  }
})

test('a subscription ends alone, and any event can be heard by its name', () => {
  const { main, bridge } = openBridge()
  const heard = vi.fn()
  const unsubscribe = bridge.onAutoPrintQueueUpdated(heard)
  bridge.onAutoPrintQueueUpdated(heard)
  bridge.onEvent('store-status-changed', heard)
  unsubscribe()
  unsubscribe()
  main.emit('auto-print-queue-updated', {}, { isPaused: true })
  main.emit('store-status-changed', {}, { reason: 'closed' })
  expect(heard.mock.calls).toEqual([[{ isPaused: true }], [{ reason: 'closed' }]])
})

test('the page finds one object, and the manual only the member that opens links', async () => {
  const exposed: Record<string, string[]> = {}
  vi.doMock('electron', () => ({
    ipcRenderer: {},
    contextBridge: {
      exposeInMainWorld: (key: string, api: object) => {
        exposed[key] = Object.keys(api)
      },
    },
  }))
  await import('./main')
  expect(Object.entries(exposed)).toEqual([['appBridge', openBridge().members]])
  await import('./manual')
  expect(exposed).toEqual({ appBridge: ['openExternalUrl'] })
})
