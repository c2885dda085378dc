import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeAll, expect, test } from 'vitest'
import { thisPc } from '../../pc'
import { printOut } from '../../printers'
import { testPages } from '../../printers/test-page'
import { answerInProcess } from '../child-processes.cjs'
import { addCommandFault, changeWindowsState } from '../state'
import { installPrinters, lines, runEncoded, runPowerShell } from './test-tools'

const pc = thisPc()
beforeAll(() => answerInProcess())
afterEach(() => changeWindowsState(pc.windows, 'faults', () => []))

const output = async (script: string) => lines((await runPowerShell(script)).stdout)

test.each([
  // the comma binds tighter than any calculation, -not tighter than a comparison
  ['(1,2+3).Count; -not 1 -eq 2; 2+3*4; 7/2; "5"+1; 5+"1"', ['3', 'False', '14', '3.5', '51', '6']],
  ['\'it\'\'s $x\'; ’a’’b’; "a`tb `$x ""q"" $(1+1)"', ["it's $x", 'a’b', 'a\tb $x "q" 2']],
  ['$p = @{ Name = "前台" }; "$p.Name|$($p.Name)"', ['System.Collections.Hashtable.Name|前台']],
  // letters of any script belong to a variable's name
  ['$pc = "PC"; "$pc未开机|$($pc)未开机"', ['|PC未开机']],
  [
    '"a" -eq "A"; "a" -ceq "A"; 1,2,3 -ne 2; "x.y" -replace "\\.","-"',
    ['True', 'False', '1', '3', 'x-y'],
  ],
  ['$n = 0; 1..3 | ForEach-Object { $n += $_ }; $n; "{0}/{1}" -f "a",2', ['6', 'a/2']],
  [
    'function Twice($x) { $x * 2 }; Twice 4; if ($null) { 1 } elseif (@(0).Count) { 2 }',
    ['8', '2'],
  ],
])('PowerShell: %s', async (script, expected) => {
  expect(await output(script)).toEqual(expected)
})

test.each([
  ['@(1) | ConvertTo-Json', '1'],
  ['ConvertTo-Json @(1) -Compress', '[1]'],
  ['@() | ConvertTo-Json', undefined],
  [
    '@{a=@{b=@{c=@{d=1}}}} | ConvertTo-Json -Compress',
    '{"a":{"b":{"c":"System.Collections.Hashtable"}}}',
  ],
  [
    '[pscustomobject]@{a="<\'>";b=$null;c=$true} | ConvertTo-Json -Compress',
    '{"a":"\\u003c\\u0027\\u003e","b":null,"c":true}',
  ],
])('JSON: %s', async (script, expected) => {
  expect((await output(script))[0]).toBe(expected)
})

test.each([
  // silenced or not, a failed last command makes the process fail
  ["Get-PrintJob -PrinterName 'none' -ErrorAction SilentlyContinue", 1, [], ''],
  ["Get-PrintJob -PrinterName 'none'; 'on'", 0, ['on'], '找不到指定的打印机'],
  ["$ErrorActionPreference='Stop'; Get-PrintJob 'none'; 'on'", 1, [], '找不到指定的打印机'],
  [
    "try { Get-PrintJob 'none' -EA Stop } catch { \"$_\" } finally { 'last' }",
    0,
    ['找不到指定的打印机。', 'last'],
    '',
  ],
  ["'a'; throw 'no'; 'b'", 1, ['a'], 'no'],
  ["'a'; exit 7; 'b'", 7, ['a'], ''],
  // a script that cannot be read does nothing at all
  ["'a'; if (1 { 'b' }", 1, [], 'UnexpectedToken'],
  ["'a' && 'b'", 1, [], '不是此版本中的有效语句分隔符'],
  ["'a'; 'printer 'Front Desk''", 1, [], 'UnexpectedToken'],
])('how %s ends', async (script, exitCode, stdout, stderr) => {
  const answer = await runPowerShell(script)
  expect({ ...answer, stdout: lines(answer.stdout) }).toMatchObject({ exitCode, stdout })
  if (stderr) expect(answer.stderr).toContain(stderr)
  else expect(answer.stderr).toBe('')
})

test('without their first line, scripts answer in the code page and tell their progress', async () => {
  const answer = await runEncoded("Write-Output '中한'")
  expect(answer.stdout).toBe('中?\r\n')
  expect(answer.stderr).toMatch(/^#< CLIXML\r\n.*progress/)
  // as UTF-8 it reads as one long word
  expect((await runPowerShell("'a'", Buffer.from)).stderr).toContain('CommandNotFoundException')
})

const NAME = '前台 O\'Brien \\ "A4" $(1) %TEMP% `n ’'

test('printers, jobs and devices, asked for by a name full of signs', async () => {
  installPrinters({ name: NAME }, { name: 'Gone', state: 'removed', delays: { device: 0 } })
  const literal = `'${NAME.replace(/['\u2018-\u201b]/g, '$&$&')}'`
  const byFilter = (change: string) => `
$name = ${literal}
$wql = $name${change}
try {
  Get-CimInstance -ClassName Win32_Printer -Filter "Name='$wql'" -ErrorAction Stop |
    Select-Object name, State, @{ n = 'Port'; e = { $_.PortName } } | ConvertTo-Json -Compress
} catch { 'ERR_CIM' }`
  const escaped = await output(byFilter(".Replace('\\', '\\\\').Replace(\"'\", \"\\'\")"))
  expect(JSON.parse(escaped[0] ?? '')).toEqual({ Name: NAME, State: null, Port: 'USB001' })
  // The query language knows no doubled quotes.
  expect(await output(byFilter(".Replace(\"'\", \"''\").Replace('\\', '\\\\')"))).toEqual([
    'ERR_CIM',
  ])
  expect(await output(`Get-PrintJob ${literal} | ConvertTo-Json`)).toEqual([])
  const devices = await output(
    'Get-PnpDevice -Class Printer | Where-Object Problem -eq 45 | select FriendlyName,Status,Problem | ConvertTo-Json -Compress',
  )
  expect(devices).toEqual(['{"FriendlyName":"Gone","Status":"Unknown","Problem":45}'])
})

test('jobs are listed with their age, one alone, and can be deleted', async () => {
  installPrinters({ name: 'Laser', state: 'out of paper' })
  const file = path.join(pc.temp, 'order.pdf')
  fs.writeFileSync(file, await testPages(1))
  for (let job = 0; job < 2; job++) await printOut(pc, 'Laser', file)
  const list = async () =>
    (
      await output(`
Get-PrintJob -PrinterName 'Laser' -ErrorAction SilentlyContinue |
  Select-Object Id, DocumentName, JobStatus, SubmittedTime,
    @{ Name = 'Age'; Expression = { ((Get-Date) - $_.SubmittedTime).TotalSeconds } } |
  ConvertTo-Json -Compress`)
    ).map((text) => JSON.parse(text))
  const job = {
    Id: expect.any(Number),
    DocumentName: file,
    JobStatus: expect.any(Number),
    SubmittedTime: expect.stringMatching(/^\/Date\(\d+\)\/$/),
    Age: expect.any(Number),
  }
  const [jobs] = await list()
  expect(jobs).toEqual([job, job])
  const remove = `Get-PrintJob 'Laser' | ? { $_.Id -eq ${jobs[1].Id} } | Remove-PrintJob`
  expect(await runPowerShell(remove)).toMatchObject({ success: true, stdout: '', stderr: '' })
  await expect.poll(list).toEqual([{ ...job, Id: jobs[0].Id }])
})

test('one cmdlet fails while its neighbour answers', async () => {
  installPrinters({ name: 'Laser' })
  addCommandFault(pc.windows, {
    command: 'Get-CimInstance',
    args: 'Win32_Printer',
    stderr: '无效类',
  })
  const script = `
foreach ($ask in { Get-CimInstance Win32_Printer -EA Stop }, { gwmi Win32_Printer -EA Stop }) {
  try { (& $ask).Name } catch { "ERR $_" }
}`
  expect(await output(script)).toEqual(['ERR 无效类', 'Laser'])
})
