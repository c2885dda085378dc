// powercfg /query SCHEME_CURRENT SUB_SLEEP <setting> and /change <name> <minutes>, from power.json.
const { command } = require('../command.cjs')

const CHANGES = {
  'standby-timeout-ac': ['STANDBYIDLE', 'ac'],
  'standby-timeout-dc': ['STANDBYIDLE', 'dc'],
  'hibernate-timeout-ac': ['HIBERNATEIDLE', 'ac'],
  'hibernate-timeout-dc': ['HIBERNATEIDLE', 'dc'],
}

command(module, ({ args, read, change, say }) => {
  const [verb = '', ...rest] = args
  if (/^[/-]change$/i.test(verb)) {
    const [setting, supply] = CHANGES[rest[0]?.toLowerCase()] ?? []
    if (!setting || !/^\d+$/.test(rest[1] ?? '')) return invalid(say)
    change('power', (power) => {
      power[setting][supply] = Number(rest[1]) * 60
    })
    return {}
  }
  const [scheme, group, setting] = rest.map((name) => name.toUpperCase())
  if (!/^[/-]query$/i.test(verb) || scheme !== 'SCHEME_CURRENT' || group !== 'SUB_SLEEP') {
    throw new Error(`not simulated: ${args.join(' ')}`)
  }
  const seconds = read('power')[setting]
  return seconds ? { stdout: describe(say, setting, seconds) } : invalid(say)
})

const hex = (seconds) => `0x${seconds.toString(16).padStart(8, '0')}`

function describe(say, setting, { ac, dc }) {
  return say({
    'zh-CN': `电源方案 GUID: 381b4222-f694-41f0-9685-ff5bb260df2e  (平衡)
  子组 GUID: 238c9fa8-0aad-41ed-83f4-97be242c8f20  (睡眠)
    GUID 别名: SUB_SLEEP
      GUID 别名: ${setting}
      最小可能的设置: 0x00000000
      最大可能的设置: 0xffffffff
      可能的设置单位: 秒
    当前交流电源设置索引: ${hex(ac)}
    当前直流电源设置索引: ${hex(dc)}

`,
    'en-US': `Power Scheme GUID: 381b4222-f694-41f0-9685-ff5bb260df2e  (Balanced)
  Subgroup GUID: 238c9fa8-0aad-41ed-83f4-97be242c8f20  (Sleep)
    GUID Alias: SUB_SLEEP
      GUID Alias: ${setting}
      Minimum Possible Setting: 0x00000000
      Maximum Possible Setting: 0xffffffff
      Possible Settings units: Seconds
    Current AC Power Setting Index: ${hex(ac)}
    Current DC Power Setting Index: ${hex(dc)}

`,
    'ja-JP': `電源設定の GUID: 381b4222-f694-41f0-9685-ff5bb260df2e
      GUID エイリアス: ${setting}
    現在の AC 電源設定のインデックス: ${hex(ac)}
    現在の DC 電源設定のインデックス: ${hex(dc)}

`,
  })
}

const invalid = (say) => ({
  exitCode: 1,
  stderr: say({
    'zh-CN': '参数无效 -- 请用 "/?" 获取帮助\n',
    'en-US': 'Invalid Parameters -- try "/?" for help\n',
  }),
})
