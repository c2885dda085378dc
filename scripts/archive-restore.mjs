// What the program that restores a missing archive needs beside its code.
import fs from 'node:fs'
import path from 'node:path'

const root = path.join(import.meta.dirname, '..')
const readJson = (file) => JSON.parse(fs.readFileSync(path.join(root, file), 'utf8'))

/** The catalogues are inside the archive, so their notice of its loss is copied. */
export function completeArchiveRestore(folder) {
  const write = (name, value) =>
    fs.writeFileSync(path.join(root, folder, name), JSON.stringify(value))
  const notices = fs.readdirSync(path.join(root, 'src/i18n/locales')).map((file) => {
    const { title, body } = readJson(`src/i18n/locales/${file}`).main.integrity
    return [path.basename(file, '.json'), { title, body }]
  })
  write('notices.json', Object.fromEntries(notices))
  // The data folder, and the backups in it, follow from the name.
  const { name, version } = readJson('package.json')
  write('package.json', { name, version, main: 'index.cjs' })
}
