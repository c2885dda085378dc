import { beforeEach, expect, test, vi } from 'vitest'
import { printerWatch } from '../../main/printer-watch'
import { silence } from '../test-tools/silence'
import { WindowsCommonUtils } from '../windows-common-utils'
import type { PrinterRecord, PrinterStatusQuery } from '../windows-common-utils/types'
import { PrinterHealthChecker } from '.'

const failure = { success: false, error: 'cscript 执行超时' } as const
const answer = (data: PrinterRecord): PrinterStatusQuery => ({
  success: true,
  data: { Name: 'Laser', PrinterStatus: '3', DetectedErrorState: '2', ...data },
  method: 'cscript_fast',
})
const SHARED = { Network: 'True', ServerName: '\\\\SHOP-PC', PortName: 'USB001' }

let checker: PrinterHealthChecker
const ask = vi.spyOn(WindowsCommonUtils, 'getPrinterStatusFastUncached')
const askSlowly = vi.spyOn(WindowsCommonUtils, 'getCimPrinterStatusInternal')
const present = vi.spyOn(WindowsCommonUtils, 'getPrinterPnPStatus')
const connect = vi.spyOn(WindowsCommonUtils, 'testNetworkConnection')

beforeEach(() => {
  silence()
  checker = new PrinterHealthChecker()
  askSlowly.mockResolvedValue({ success: false, error: 'nothing', method: 'all_failed' })
  present.mockResolvedValue({ success: true, matched: false, isPhantom: false })
  connect.mockImplementation(async (host, port) => ({ success: true, host, port, open: true }))
})

async function look(name = 'Laser') {
  const { status, details } = await checker.detectWindowsPrinterStatus(name)
  return [status, details.type, details.message]
}

/** Each of these comes out at the first look and deletes no sample that it should not. */
test.each<[PrinterRecord, string[]]>([
  [{ PrinterStatus: '6' }, ['error', 'stopped', '停止打印']],
  [{ PrinterStatus: '9' }, ['unknown', 'unknown_status', '状态码: 9']],
  [{ PrinterStatus: '' }, ['unknown', 'parse_error', '快通道输出无法解析']],
  [{ PrinterStatus: '7' }, ['offline', 'offline', '脱机']],
  [{ ...SHARED, PrinterStatus: '6' }, ['error', 'stopped', '停止打印']],
  [{ ...SHARED, PrinterStatus: '9' }, ['unknown', 'unknown_detected', '状态码: 9']],
  [
    { ...SHARED, PrinterStatus: '' },
    ['unknown', 'local_shared_parse_error', '本地共享打印机状态无法解析'],
  ],
])('what Windows says, %j, is %j', async (record, verdict) => {
  ask.mockResolvedValue(answer(record))
  expect([await look(), await look()]).toEqual([verdict, verdict])
})

test('a printer that was stopped in between is looked at twice again', async () => {
  const answers = []
  for (const PrinterStatus of ['3', '6', '3', '3']) {
    ask.mockResolvedValue(answer({ PrinterStatus }))
    answers.push((await look())[0])
  }
  expect(answers).toEqual(['pending_normal', 'error', 'pending_normal', 'normal'])
})

test.each`
  code          | errorState | verdict
  ${1}          | ${2}       | ${'normal other_no_error 其他状态但硬件无错误'}
  ${1}          | ${0}       | ${'pending_normal wmi_other_with_error WMI状态不确定(STATUS:1+ERRSTATE:0)，需多次探测确认'}
  ${0}          | ${2}       | ${'pending_normal wmi_unknown WMI状态未知(代码0)，需多次探测确认'}
  ${2}          | ${2}       | ${'pending_normal wmi_unknown WMI状态未知(代码2)，需多次探测确认'}
  ${3}          | ${0}       | ${'normal idle 空闲'}
  ${4}          | ${0}       | ${'normal printing 打印中'}
  ${5}          | ${0}       | ${'normal warming_up 预热中'}
  ${7}          | ${0}       | ${'offline offline 脱机'}
  ${Number.NaN} | ${0}       | ${'unknown unknown_status 状态码: NaN'}
`('status $code with error $errorState: $verdict', ({ code, errorState, verdict }) => {
  const { status, details } = checker._parseWmiPrinterStatus(code, errorState)
  expect(`${status} ${details.type} ${details.message}`).toBe(verdict)
})

test('a failed query counts until the script host answers again; a device that is gone does not', async () => {
  ask.mockResolvedValue(failure)
  await look()
  await look()
  present.mockResolvedValueOnce({ success: true, matched: true, isPhantom: true })
  expect((await look())[1]).toBe('not_connected')
  expect(checker._unknownStreak).toBe(2)

  // The other way to ask helps this printer, but the script host is still blocked.
  askSlowly.mockResolvedValueOnce({
    success: true,
    data: { Name: 'Laser', PrinterStatus: 3, DetectedErrorState: 8, WorkOffline: false },
    method: 'win32_cim',
  })
  expect(await look()).toEqual(['error', 'hardware_error', '卡纸'])
  expect(checker._unknownStreak).toBe(3)
  ask.mockResolvedValue(answer({}))
  await look()
  expect(checker._unknownStreak).toBe(0)
})

test('the patrol and the gate count their samples apart', async () => {
  ask.mockResolvedValue(answer({}))
  const patrol = async () => (await checker._detectPrinterStatus('Laser')).status
  const gate = async () => (await look())[0]
  expect([await patrol(), await gate(), await patrol(), await gate()]).toEqual([
    ...['pending_normal', 'pending_normal', 'normal', 'normal'],
  ])
})

test('whether a printer is on the network is kept for each', async () => {
  expect([checker.isLastProbeNetwork(), checker.isLastProbeNetwork('Shared')]).toEqual([
    false,
    false,
  ])
  ask.mockImplementation(async (name) => answer(name === 'Shared' ? SHARED : {}))
  await Promise.all([look('Shared'), look('Laser')])
  expect(['shared ', 'Laser', 'another'].map((name) => checker.isLastProbeNetwork(name))).toEqual([
    ...[true, false, false],
  ])
  await look('Shared')
  expect(checker.isLastProbeNetwork()).toBe(true)

  const source = vi.spyOn(printerWatch, 'isWatchSourceEnabled').mockReturnValue(true)
  await look('Shared')
  source.mockReturnValue(false)
  expect(checker.isLastProbeNetwork('Shared')).toBe(false)
})

test.each`
  clues                                                                          | host              | source
  ${{ portName: '\\\\SHOP\\laser', serverName: '\\\\OTHER' }}                    | ${'SHOP'}         | ${'portName_unc'}
  ${{ portName: 'IP_192.168.1.50_2' }}                                           | ${'192.168.1.50'} | ${'portName_ip'}
  ${{ portName: 'USB001', serverName: '\\\\SHOP-PC/', shareName: 'front-desk' }} | ${'SHOP-PC'}      | ${'serverName'}
  ${{ serverName: '\\\\', shareName: '\\\\SHOP\\laser' }}                        | ${'SHOP'}         | ${'shareName'}
  ${{ shareName: 'Front_Desk' }}                                                 | ${'Front_Desk'}   | ${'shareName_host'}
  ${{ shareName: 'Front Desk', sysPrinterName: '\\\\SHOP\\laser' }}              | ${'SHOP'}         | ${'sysName_unc'}
  ${{ shareName: 'A4', sysPrinterName: 'HP 1020' }}                              | ${null}           | ${undefined}
`('the host of $clues: $host', ({ clues, host, source }) => {
  expect([checker._extractNetworkHost(clues), checker._lastHostSource]).toEqual([host, source])
})

test.each([
  ['\\\\SRV\\HP 1020\\', 'HP 1020'],
  [' HP 1020 ', 'HP 1020'],
])('%j without its PC', (name, bare) => {
  expect(checker._stripUncHost(name)).toBe(bare)
})
