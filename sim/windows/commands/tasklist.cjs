// tasklist /fo csv /nh [/fi "imagename eq <name>"], answering from processes.json.
const { command } = require('../command.cjs')
const { readOptions } = require('../options.cjs')
const { findProcesses } = require('../processes.cjs')

command(module, ({ args, read, say }) => {
  const options = readOptions(args, { values: ['/fo', '/fi'], flags: ['/nh'] })
  const filter = options['/fi']
  const name = /^imagename eq (.+)$/i.exec(filter ?? '')?.[1]
  if (options['/fo']?.toLowerCase() !== 'csv' || !options['/nh'] || (filter && !name)) {
    throw new Error(`not simulated: ${args.join(' ')}`)
  }
  const found = findProcesses(read('processes'), name)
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
