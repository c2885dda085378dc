// Compiles the installer's script as the builder does, within the builder's own templates; works offline.
// The builder fetches its plug-ins only when it packs, so the calls to them are left out here.
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import { createRequire } from 'node:module'
import os from 'node:os'
import path from 'node:path'

const require = createRequire(import.meta.url)
const config = require('./electron-builder.config.cjs')
const builder = path.dirname(require.resolve('app-builder-lib/package.json'))
const { NsisScriptGenerator } = require(`${builder}/out/targets/nsis/nsisScriptGenerator.js`)
const language = require(`${builder}/out/targets/nsis/nsisLang.js`)

const PLUGIN_CALL = /^\s*(Nsis7z|nsProcess|StdUtils|UAC|WinShell)::.*$/gm
const FLAGS =
  'updated force-run keep-shortcuts no-desktop-shortcut delete-app-data allusers currentuser'

const ownScript = path.join(import.meta.dirname, '..', config.nsis.include)
const work = fs.mkdtempSync(path.join(os.tmpdir(), 'installer-'))
const at = (name) => path.join(work, name)

/** What the builder makes of the configuration. */
const defines = {
  APP_ID: config.appId,
  APP_GUID: 'guid',
  UNINSTALL_APP_KEY: 'guid',
  PRODUCT_NAME: config.productName,
  PRODUCT_FILENAME: config.executableName,
  APP_FILENAME: config.executableName,
  APP_PACKAGE_NAME: config.executableName,
  APP_INSTALLER_STORE_FILE: `${config.executableName}-updater\\installer.exe`,
  APP_DESCRIPTION: '',
  VERSION: '1.0.0',
  SHORTCUT_NAME: config.nsis.shortcutName,
  UNINSTALL_DISPLAY_NAME: config.productName,
  UNINSTALLER_OUT_FILE: at('packed'),
  APP_64: at('packed'),
  COMPRESSION_METHOD: '7z',
  INSTALL_MODE_PER_ALL_USERS_REQUIRED: '',
  MULTIUSER_INSTALLMODE_ALLOW_ELEVATION: '',
  RECREATE_DESKTOP_SHORTCUT: '',
  allowToChangeInstallationDirectory: '',
}

function copyTemplates() {
  fs.cpSync(path.join(builder, 'templates/nsis'), at('nsis'), { recursive: true })
  const scripts = fs
    .readdirSync(at('nsis'), { recursive: true })
    .filter((name) => /\.ns.$/.test(name))
  return scripts.map((name) => {
    const text = fs.readFileSync(at(`nsis/${name}`), 'utf8').replace(PLUGIN_CALL, 'Nop')
    fs.writeFileSync(at(`nsis/${name}`), text)
    return text
  })
}

async function writeHeader() {
  const header = new NsisScriptGenerator()
  const languages = new language.LangConfigurator({ installerLanguages: ['zh_CN', 'en_US'] })
  header.addIncludeDir(at('nsis/include'))
  header.include(at('nsis/include/StdUtils.nsh'))
  header.flags(FLAGS.split(' '))
  language.createAddLangsMacro(header, languages)
  for (const texts of ['messages.yml', 'assistedMessages.yml']) {
    const packager = { getTempFile: async () => at(`${texts}.nsh`) }
    await language.addCustomMessageFileInclude(texts, packager, header, languages)
  }
  header.include(ownScript)
  return header.build()
}

function compile(script, more = {}) {
  const given = Object.entries({ ...defines, ...more }).map(([name, value]) => `-D${name}=${value}`)
  const args = ['-V2', '-WX', '-INPUTCHARSET', 'UTF8', ...given, `-XOutFile "${at('setup')}"`, '-']
  // It reads Chinese names only in such a locale, which many machines do not set.
  const env = { ...process.env, LC_ALL: 'C.UTF-8' }
  const options = { cwd: at('nsis'), input: script, encoding: 'utf8', env }
  const { error, status, stdout, stderr } = spawnSync('makensis', args, options)
  return status === 0 ? [] : [error?.message ?? `${stdout}${stderr}`]
}

/** The builder leaves a macro out whose name it does not know. */
function findUnused(templates) {
  const own = fs.readFileSync(ownScript, 'utf8')
  const names = [...own.matchAll(/^!macro (\w+)/gm)].map(([, name]) => name)
  const uses = [own, ...templates].join('\n')
  return names.filter((name) => !new RegExp(`!insertmacro ${name}\\b`).test(uses))
}

try {
  const templates = copyTemplates()
  fs.writeFileSync(at('packed'), '')
  const script = (await writeHeader()) + fs.readFileSync(at('nsis/installer.nsi'), 'utf8')
  const problems = [
    ...findUnused(templates).map((name) => `nobody inserts the macro ${name}`),
    ...compile(script, { BUILD_UNINSTALLER: '' }),
    ...compile(script),
  ]
  for (const problem of problems) console.error(problem)
  process.exitCode = problems.length ? 1 : 0
} finally {
  fs.rmSync(work, { recursive: true, force: true })
}
