/*
 * Runs small VBScript files through the simulated cscript and compares what they print, how they
 * end and what they write to disk. The scripts go through runVbScript, which saves each as a new
 * file in the PC's temporary folder. Printers and command faults are set in the shared state of
 * the simulated Windows before a script runs. The cases cover the language itself, the encodings
 * of a script, syntax faults, printer queries and the limits of the simulation.
 */
import fs from 'node:fs'
import { afterEach, beforeAll, expect, test } from 'vitest'
import { thisPc } from '../../pc'
import { answerInProcess } from '../child-processes.cjs'
import { addCommandFault, changeWindowsState } from '../state'
import { installPrinters, lines, runVbScript } from './test-tools'

const pc = thisPc()
beforeAll(() => answerInProcess())
// Empties the list of faults, or the refusal of winmgmts set below would also meet the scripts of
// later tests.
afterEach(() => changeWindowsState(pc.windows, 'faults', () => []))

const echo = async (script: string) => lines((await runVbScript(script)).stdout)

// In the first case the power binds before the sign (-4), powers go from left to right (8 ^ 2 =
// 64), a product comes before `\` (7 \ 4 = 1) and sums come before `&` ("3" & "7"). Further down,
// halves go to the even number (2.5 to 2, 3.5 to 4), and `Bump (x)` changes a copy only, so x
// stays 2.
test.each([
  // precedence: a power, the sign, products, sums, joined texts, comparisons, Not, And
  ['WScript.Echo -2 ^ 2, 2 ^ 3 ^ 2, 7 \\ 2 * 2, 1 + 2 & 3 + 4', ['-4 64 1 37']],
  ['WScript.Echo "" & (Not 1 = 2 And 5 > 4), 6 Or 1, Not 5', ['True 7 -6']],
  ['WScript.Echo "say ""a"" " & Null & 1 / 4 & 1e20 & 0.00001', ['say "a" 0.251E+201E-05']],
  ['WScript.Echo CInt(2.5), CInt(3.5), "5" + 1, &HFFFF, Mid("abcd", 2, 2)', ['2 4 6 -1 bc']],
  ['If Null = 1 Then WScript.Echo "yes" Else WScript.Echo "no"', ['no']],
  ['x = 1 : Bump x : Bump (x) : Sub Bump(y) : y = y + 1 : End Sub : WScript.Echo x', ['2']],
  ['For i = 3 To 1 Step -2 : s = s & i : Next : WScript.Echo s _\r\n & "." \' end', ['31.']],
])('VBScript: %s', async (script, output) => {
  expect(await echo(script)).toEqual(output)
})

test('with errors resumed, a faulty condition leads into its block and a faulty loop runs once', async () => {
  const script = `
On Error Resume Next
nothingThere = Null
If nothingThere.Name = "x" Then
  WScript.Echo "then", Err.Number
Else
  WScript.Echo "else"
End If
Err.Clear
For Each one In nothingThere.Items
  WScript.Echo "body", Err.Number
Next
Err.Clear
WScript.Echo Half(0), Err.Number
x = Half(0)
WScript.Echo "x" & x, Err.Number
Function Half(y)
  Half = 1
  Half = 1 / y
End Function`
  // `Echo Half(0)` prints nothing: Half does not resume errors itself, so its division by zero
  // drops the whole calling statement. For the same reason `x = Half(0)` assigns nothing, and the
  // last line shows an empty x beside error 11.
  expect(await echo(script)).toEqual(['then 424', 'body 424', 'x 11'])
})

/**
 * Three characters are nine bytes in UTF-8. The last case below needs that odd number, so keep it
 * when changing the text.
 */
const CHINESE = 'WScript.Echo "前台中"'

test.each([
  ['UTF-16 with a mark', Buffer.from(`\ufeff${CHINESE}`, 'utf16le'), '前台中\r\n', ''],
  ["the PC's code page", Buffer.from('WScript.Echo "\xd6\xd0"', 'latin1'), '中\r\n', ''],
  [
    'UTF-8 with a mark',
    Buffer.from(`\ufeff${CHINESE}`),
    '',
    '(1, 1) Microsoft VBScript 编译器错误: 无效字符',
  ],
  // An odd number of bytes takes the closing quote along.
  ['UTF-8 without one', Buffer.from(CHINESE), '', '编译器错误: 未结束的字符串常量'],
])('a script in %s', async (_encoding, bytes, stdout, fault) => {
  // An empty `fault` stands for success, and `toContain('')` then holds for whatever stderr says.
  const { stderr, ...answer } = await runVbScript(bytes)
  expect(answer).toMatchObject({ success: !fault, stdout })
  expect(stderr).toContain(fault)
})

test.each([
  ['If 1 = 1 WScript.Echo 1', "缺少 'Then'"],
  ['WScript.Echo("a", "b")', '调用 Sub 时不能使用圆括号'],
  ['WScript.Echo "a" "b"', '语句未结束'],
  ['For Each a In b\r\nWScript.Echo 1', "缺少 'Next'"],
  ['WScript.Echo "printer "Front Desk""', '语句未结束'],
])('nothing of a script with a syntax fault runs: %s', async (line, fault) => {
  // The first line is valid, so an empty stdout shows that the script is parsed to its end before
  // a statement runs.
  const answer = await runVbScript(`WScript.Echo "started"\r\n${line}`)
  expect(answer).toMatchObject({ success: false, exitCode: 1, stdout: '' })
  expect(answer.stderr).toContain(fault)
})

const QUERY = (where: string) => `
On Error Resume Next
Set service = GetObject("winmgmts:{impersonationLevel=impersonate}!\\\\.\\root\\cimv2")
If Err.Number <> 0 Then
  WScript.Echo "ERR:" & Err.Description
  WScript.Quit 1
End If
Set found = service.ExecQuery("SELECT Name, WorkOffline, ServerName FROM Win32_Printer${where}", , 48)
Set files = CreateObject("Scripting.FileSystemObject")
Set answer = files.CreateTextFile(WScript.ScriptFullName & ".out", True, True)
For Each printer In found
  answer.WriteLine "NAME:" & Trim(printer.Name) & "|" & printer.WorkOffline & "|" & printer.ServerName
  answer.WriteLine "PORT:" & printer.PortName
Next
If Err.Number <> 0 Then answer.WriteLine "ERR:" & Err.Number
answer.Close
WScript.Echo WScript.ScriptFullName & ".out"`

/** What the script wrote into its answer file, in the encoding that it asked for. */
async function answerFile(where = '') {
  // The script prints the path of its answer file, which is read here once the script has ended.
  const [file = ''] = await echo(QUERY(where))
  const text = fs.readFileSync(file, 'utf16le')
  expect(text[0]).toBe('\ufeff')
  return lines(text.slice(1))
}

test('printers as the management service gives them to a script', async () => {
  installPrinters({ name: '前台 "A4"' }, { name: '\\\\PC-2\\Laser' })
  // A field that the query did not choose is no empty text: its line is missing.
  expect(await answerFile()).toEqual([
    'NAME:前台 "A4"|False|',
    'NAME:\\\\PC-2\\Laser|False|\\\\PC-2',
    'ERR:438',
  ])
  // LIKE ignores case, so only the shared Laser is left. The two lines are its NAME and the
  // ERR:438 for the port that was not chosen.
  expect(await answerFile(" WHERE Name LIKE '%LASER' AND NOT Network = FALSE")).toHaveLength(2)
  // A query fails only when its result is walked through, and that leads into the loop.
  expect(await answerFile(' WHERE Nonsense = 1')).toEqual(['ERR:424'])

  addCommandFault(pc.windows, { command: 'winmgmts', stderr: '拒绝访问' })
  expect(await runVbScript(QUERY(''))).toMatchObject({ exitCode: 1, stdout: 'ERR:拒绝访问\r\n' })
})

test('//T ends a script, and what is not simulated is refused whatever the script does', async () => {
  // The body is empty, so this also shows that the time is checked on each turn and not only at
  // statements.
  const endless = await runVbScript('Do : Loop', '//T:1')
  expect(endless).toMatchObject({ success: false, timedOut: false })
  expect(endless.stderr).toContain('执行时间已超过限制')
  const other = await runVbScript('On Error Resume Next\r\nSet x = CreateObject("Other.Thing")')
  expect(other.stderr).toBe('cscript: CreateObject("Other.Thing") is not simulated\r\n')
})
