import fs from 'node:fs'
import path from 'node:path'

const PACKAGE = /^.*[\\/]node_modules[\\/](?:@[^\\/]+[\\/])?[^\\/]+/
const LICENCE = /^(licen[cs]e|copying|notice)/i

/** Gathers what the makers of all packages that get into a build want to be passed on with it. */
export class Licences {
  #folders = new Set()

  /** for both bundlers */
  plugin = {
    name: 'licences',
    generateBundle: (_options, bundle) => {
      for (const { moduleIds = [] } of Object.values(bundle)) moduleIds.forEach(this.add)
    },
  }

  /** A file of a package, as a bundler may name it. */
  add = (file) => {
    const [folder] = PACKAGE.exec(file.replace(/^\0/, '')) ?? []
    if (folder) this.#folders.add(folder)
  }

  write(file) {
    fs.mkdirSync(path.dirname(file), { recursive: true })
    const notices = [...this.#folders].sort().map(noticeOf)
    fs.writeFileSync(file, notices.join(`\n\n${'-'.repeat(80)}\n\n`))
  }
}

function noticeOf(folder) {
  const { name, version } = readJson(path.join(folder, 'package.json'))
  const texts = fs
    .readdirSync(folder)
    .filter((file) => LICENCE.test(file))
    .map((file) => fs.readFileSync(path.join(folder, file), 'utf8').trim())
  if (!texts.length) throw new Error(`${name} brings no text of its licence`)
  return [`${name} ${version}`, ...texts].join('\n\n')
}

const readJson = (file) => JSON.parse(fs.readFileSync(file, 'utf8'))
