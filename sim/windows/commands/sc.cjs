// sc query spooler: the state of the print spooler's service.
const view = require('../../printers/windows-view.cjs')
const { command } = require('../command.cjs')

const STATES = {
  stopped: '1  STOPPED',
  'start pending': '2  START_PENDING',
  'stop pending': '3  STOP_PENDING',
  running: '4  RUNNING',
}

/** The names of the values are translated, the values are not. */
const LABELS = {
  'zh-CN': '类型,状态,检查点,等待提示',
  'en-US': 'TYPE,STATE,CHECKPOINT,WAIT_HINT',
}

command(module, ({ args, say }) => {
  const [verb = '', service = '', ...rest] = args
  if (!/^query$/i.test(verb) || !service || rest.length > 0) {
    throw new Error(`not simulated: ${args.join(' ')}`)
  }
  if (!/^spooler$/i.test(service)) {
    return {
      exitCode: 1060,
      stdout: say({
        'zh-CN': '[SC] EnumQueryServicesStatus:OpenService 失败 1060:\n\n指定的服务未安装。\n\n',
        'en-US':
          '[SC] EnumQueryServicesStatus:OpenService FAILED 1060:\n\nThe specified service does not exist as an installed service.\n\n',
      }),
    }
  }
  const state = view.spooler()
  const accepts =
    state === 'running'
      ? '(STOPPABLE, NOT_PAUSABLE, ACCEPTS_SHUTDOWN)'
      : '(NOT_STOPPABLE, NOT_PAUSABLE, IGNORES_SHUTDOWN)'
  const [type, now, checkpoint, wait] = say(LABELS).split(',')
  const line = (label, value) => `        ${label.padEnd(19 - wideSigns(label))}: ${value}\n`
  return {
    stdout: [
      `\nSERVICE_NAME: ${service} \n`,
      line(type, '110  WIN32_OWN_PROCESS  (interactive)'),
      line(now, `${STATES[state]} `),
      `                                ${accepts}\n`,
      line('WIN32_EXIT_CODE', '0  (0x0)'),
      line('SERVICE_EXIT_CODE', '0  (0x0)'),
      line(checkpoint, '0x0'),
      line(wait, '0x0'),
    ].join(''),
  }
})

const wideSigns = (text) => text.replace(/[\0-\x7f]/g, '').length
