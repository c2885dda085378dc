// net start spooler and net stop spooler [/y]. It answers when the service has got there, or has
// refused to.
const view = require('../../printers/windows-view.cjs')
const { command } = require('../command.cjs')

const LOOK_EVERY_MS = 50

const WORDS = {
  start: {
    wanted: 'running',
    done: {
      'zh-CN': 'Print Spooler 服务正在启动 .\nPrint Spooler 服务已经启动成功。\n\n',
      'en-US':
        'The Print Spooler service is starting.\nThe Print Spooler service was started successfully.\n\n',
    },
    already: {
      'zh-CN': '请求的服务已经启动。\n\n请键入 NET HELPMSG 2182 以获得更多的帮助。\n\n',
      'en-US':
        'The requested service has already been started.\n\nMore help is available by typing NET HELPMSG 2182.\n\n',
    },
  },
  stop: {
    wanted: 'stopped',
    done: {
      'zh-CN': 'Print Spooler 服务正在停止.\nPrint Spooler 服务已成功停止。\n\n',
      'en-US':
        'The Print Spooler service is stopping.\nThe Print Spooler service was stopped successfully.\n\n',
    },
    already: {
      'zh-CN': '没有启动 Print Spooler 服务。\n\n请键入 NET HELPMSG 3521 以获得更多的帮助。\n\n',
      'en-US':
        'The Print Spooler service is not started.\n\nMore help is available by typing NET HELPMSG 3521.\n\n',
    },
  },
}
const REFUSED = {
  'zh-CN': '发生系统错误 5。\n\n拒绝访问。\n\n',
  'en-US': 'System error 5 has occurred.\n\nAccess is denied.\n\n',
}

command(module, async ({ args, say }) => {
  const [verb = '', service = '', ...rest] = args.map((arg) => arg.toLowerCase())
  const word = WORDS[verb]
  if (!word || service !== 'spooler' || rest.some((arg) => arg !== '/y')) {
    throw new Error(`not simulated: ${args.join(' ')}`)
  }
  const { wanted, done, already } = word
  if (view.spooler() === wanted) return { exitCode: 2, stderr: say(already) }
  if (!view.setSpooler(wanted)) return { exitCode: 2, stderr: say(REFUSED) }
  while (view.spooler().endsWith('pending'))
    await new Promise((go) => setTimeout(go, LOOK_EVERY_MS))
  return { stdout: say(done) }
})
