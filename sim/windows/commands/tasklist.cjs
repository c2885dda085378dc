// tasklist /fo csv /nh [/fi "imagename eq <name>" or "pid eq <id>"], answering from processes.json.
const { command } = require('../command.cjs')
const { readOptions } = require('../options.cjs')
const { findProcesses } = require('../processes.cjs')

command(module, ({ args, read, say }) => {
  const options = readOptions(args, { values: ['/fo', '/fi'], flags: ['/nh'] })
  const filter = options['/fi']
  const name = /^imagename eq (.+)$/i.exec(filter ?? '')?.[1]
  const pid = /^pid eq (\d+)$/i.exec(filter ?? '')?.[1]
  const isKnown = !filter || name || pid
  if (options['/fo']?.toLowerCase() !== 'csv' || !options['/nh'] || !isKnown) {
    throw new Error(`not simulated: ${args.join(' ')}`)
  }
  const found = findProcesses(read('processes'), name).filter(
    (one) => !pid || one.pid === Number(pid),
  )
  if (found.length > 0) {
    return {
      stdout: found.map((one) => `"${one.name}","${one.pid}","Console","1","5,432 K"\n`).join(''),
    }
  }
  return {
    stdout: say({
      'zh-CN': '信息: 没有运行的任务匹配指定标准。\n',
      'en-US': 'INFO: No tasks are running which match the specified criteria.\n',
    }),
  }
})
