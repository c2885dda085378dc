// An installed program reads files "inside" its application archive: the platform's `fs` sees the
// archive as a folder. Here that folder is the project. `original-fs` stays as it is.
const childProcess = require('node:child_process')
const fs = require('node:fs')
const { syncBuiltinESMExports } = require('node:module')
const path = require('node:path')

const reading = [
  ...['access', 'createReadStream', 'exists', 'lstat', 'readFile', 'readdir', 'stat'],
  ...['accessSync', 'existsSync', 'lstatSync', 'readFileSync', 'readdirSync'],
  ...['copyFile', 'copyFileSync', 'realpath', 'realpathSync', 'statSync'],
]

/** `missing` names files that the installed program lacks, as paths within the project. */
exports.openArchive = (archive, missing = []) => {
  const project = process.cwd()
  const lacking = new Set(missing.map((file) => path.join(project, file)))
  const original = { ...fs, promises: { ...fs.promises } }
  // The platform holds it open: one that vanishes later can still be read.
  const isThere = fs.existsSync(archive)

  const real = (file) => {
    if (typeof file !== 'string') return file
    const place = path.resolve(file)
    const isInside = place.startsWith(archive + path.sep)
    const own = isInside ? project + place.slice(archive.length) : place
    if (lacking.has(own) || (isInside && !isThere)) return path.join(archive, 'missing')
    if (isInside) return own
    // The archive itself is a folder too, as long as it is there.
    return place === archive && original.existsSync(archive) ? project : file
  }
  const redirect = (target, name) => {
    const call = target[name]
    const redirected = (file, ...rest) => call.call(target, real(file), ...rest)
    target[name] = Object.assign(redirected, call)
  }
  for (const name of reading) {
    redirect(fs, name)
    if (name in fs.promises) redirect(fs.promises, name)
  }
  redirect(childProcess, 'fork')
  syncBuiltinESMExports()
  return original
}
