// reg query|add|delete <key> /v <name> …, answering from registry.json.
const { command } = require('../command.cjs')
const { readOptions } = require('../options.cjs')

const HIVES = { HKCU: 'HKEY_CURRENT_USER', HKLM: 'HKEY_LOCAL_MACHINE' }

command(module, (call) => {
  const [verb = '', key = '', ...rest] = call.args
  const options = readOptions(rest, {
    values: ['/v', '/t', '/d'],
    flags: ['/f', '/reg:32', '/reg:64'],
  })
  const fullKey = key.replace(/^[^\\]+/, (hive) => HIVES[hive.toUpperCase()] ?? hive)
  const act = { query, add, delete: remove }[verb.toLowerCase()]
  if (!act || !options['/v']) throw new Error(`not simulated: ${call.args.join(' ')}`)
  return act(call, fullKey, options['/v'], options)
})

function query({ read, say }, key, name) {
  const found = find(read('registry'), key, name)
  if (!found) return notFound(say)
  return {
    stdout: `\n${found.key}\n    ${found.name}    ${found.value.type}    ${found.value.data}\n\n`,
  }
}

function add({ read, change, say }, key, name, options) {
  if (find(read('registry'), key, name) && !options['/f']) return unconfirmed(say, name)
  change('registry', (registry) => {
    const found = find(registry, key, name)
    const values = registry[found?.key ?? findName(registry, key) ?? key] ?? {}
    values[found?.name ?? name] = { type: options['/t'] ?? 'REG_SZ', data: options['/d'] ?? '' }
    registry[found?.key ?? findName(registry, key) ?? key] = values
  })
  return done(say)
}

function remove({ read, change, say }, key, name, options) {
  if (!options['/f']) return unconfirmed(say, name)
  const found = find(read('registry'), key, name)
  if (!found) return notFound(say)
  change('registry', (registry) => void delete registry[found.key][found.name])
  return done(say)
}

/** Keys and names are the same in any letter case. */
const findName = (record, name) =>
  Object.keys(record).find((other) => other.toLowerCase() === name.toLowerCase())

function find(registry, key, name) {
  const realKey = findName(registry, key)
  const realName = realKey && findName(registry[realKey], name)
  return realName && { key: realKey, name: realName, value: registry[realKey][realName] }
}

const done = (say) => ({
  stdout: say({ 'zh-CN': '操作成功完成。\n', 'en-US': 'The operation completed successfully.\n' }),
})
const notFound = (say) => ({
  exitCode: 1,
  stderr: say({
    'zh-CN': '错误: 系统找不到指定的注册表项或值。\n',
    'en-US': 'ERROR: The system was unable to find the specified registry key or value.\n',
  }),
})
/** Without /f the command asks, and nobody is there to answer. */
const unconfirmed = (say, name) => ({
  exitCode: 1,
  stdout: say({
    'zh-CN': `值 ${name} 需要确认(Yes/No)? `,
    'en-US': `Value ${name} needs a confirmation (Yes/No)? `,
  }),
})
