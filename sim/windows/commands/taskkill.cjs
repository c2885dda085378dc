// taskkill /f [/t] /im <name> or /pid <id>: ends processes of processes.json, and what else was
// started on this PC.
const { command } = require('../command.cjs')
const { killHere, killTreeHere } = require('../in-process.cjs')
const { readOptions } = require('../options.cjs')
const { findProcesses, runsOnThisPc } = require('../processes.cjs')

command(module, ({ args, read, change, say }) => {
  const options = readOptions(args, { values: ['/im', '/pid'], flags: ['/f', '/t'] })
  const pid = Number(options['/pid'])
  const end = options['/t'] ? killTreeHere : killHere
  const wanted = options['/im'] ?? options['/pid']
  if (!wanted) throw new Error(`not simulated: ${args.join(' ')}`)
  const found = pid
    ? findProcesses(read('processes')).filter((one) => one.pid === pid)
    : findProcesses(read('processes'), options['/im'])
  if (found.length === 0 && end(pid)) found.push({ name: `${pid}`, pid })
  if (found.length === 0 && runsOnThisPc(pid)) found.push({ name: `${pid}`, pid, live: true })
  if (found.length === 0) {
    return {
      exitCode: 128,
      stderr: say({
        'zh-CN': `错误: 没有找到进程 "${wanted}"。\n`,
        'en-US': `ERROR: The process "${wanted}" not found.\n`,
      }),
    }
  }
  const ended = new Set(found.map((one) => one.pid))
  for (const one of found) if (one.live) process.kill(one.pid, 'SIGKILL')
  change('processes', (all) => all.filter((one) => !ended.has(one.pid)))
  const lines = found.map((one) =>
    say({
      'zh-CN': `成功: 已终止进程 "${one.name}"，其 PID 为 ${one.pid}。\n`,
      'en-US': `SUCCESS: The process "${one.name}" with PID ${one.pid} has been terminated.\n`,
    }),
  )
  return { stdout: lines.join('') }
})
