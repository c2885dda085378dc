// nbtstat -a <name>: the names and the MAC address of a PC in the shop's network.
const view = require('../../printers/windows-view.cjs')
const { command } = require('../command.cjs')

command(module, ({ args, say }) => {
  const [option, host, ...rest] = args
  if (!/^-[aA]$/.test(option ?? '') || !host || rest.length > 0) {
    throw new Error(`not simulated: ${args.join(' ')}`)
  }
  const isAddress = /^\d+(\.\d+){3}$/.test(host)
  // Capital letters matter here: -A takes nothing but an address.
  const mac = option === '-a' || isAddress ? view.macAddressOf(host) : undefined
  const head = say({
    'zh-CN': '\n以太网:\n节点 IP 地址: [192.168.1.10] 范围 ID: []\n\n',
    'en-US': '\nEthernet:\nNode IpAddress: [192.168.1.10] Scope Id: []\n\n',
  })
  // It ends well also when nobody answers.
  if (!mac) {
    return {
      stdout: head + say({ 'zh-CN': '    找不到主机。\n\n', 'en-US': '    Host not found.\n\n' }),
    }
  }
  const name = (isAddress ? 'SHOP' : host).toUpperCase().padEnd(15)
  return {
    stdout:
      head +
      say({
        'zh-CN': `           NetBIOS 远程计算机名称表\n\n       名称               类型         状态\n    ---------------------------------------------\n    ${name}<20>  唯一          已注册\n\n    MAC 地址 = ${mac}\n\n`,
        'en-US': `           NetBIOS Remote Machine Name Table\n\n       Name               Type         Status\n    ---------------------------------------------\n    ${name}<20>  UNIQUE      Registered\n\n    MAC Address = ${mac}\n\n`,
      }),
  }
})
