// Scripting.FileSystemObject: files of the simulated PC, which lie on the machine below it.
const fs = require('node:fs')
const path = require('node:path')
const { decode, encode } = require('../../code-page.cjs')
const { NotSimulated } = require('../not-simulated.cjs')
const { ScriptError } = require('./errors.cjs')
const { HostObject } = require('./host-object.cjs')
const { toFlag, toText, toWhole } = require('./values.cjs')

/** Both slashes part folders on Windows. @param {unknown} file */
const real = (file) => toText(file).replace(/\\/g, '/')

/**
 * System codes and the script's error numbers for them; `onDisk` passes on errors with other codes
 * unchanged.
 */
const FAULTS = { ENOENT: 53, ENOTDIR: 76, EEXIST: 58, EACCES: 70, EPERM: 70, EISDIR: 70 }

/** Does something with a file, and gives the language's number for what goes wrong. */
function onDisk(act) {
  try {
    return act()
  } catch (error) {
    if (error instanceof ScriptError || !FAULTS[error.code]) throw error
    // ENOENT does not tell a missing file from a missing folder. For `a/b.txt` the number is 76 if
    // `a` is missing, and 53 if only `b.txt` is.
    const isFolderMissing = error.code === 'ENOENT' && !fs.existsSync(path.dirname(error.path))
    throw new ScriptError(isFolderMissing ? 76 : FAULTS[error.code])
  }
}

/**
 * Whether the text is UTF-16, by the format's number. The number -1 finds the key '-1'; a format
 * not listed gives undefined and is refused.
 */
const FORMATS = { 0: false, '-1': true }

/** @param {{ codePage: number, environment: Record<string, string | undefined> }} host */
function fileSystem({ codePage, environment }) {
  const members = {
    CreateTextFile: (file, overwrite = true, unicode = false) => {
      // With `wx` the opening fails if the file exists, which `onDisk` turns into 58.
      const flag = toFlag(overwrite) ? 'w' : 'wx'
      return writer(real(file), flag, toFlag(unicode), codePage)
    },
    OpenTextFile: (file, mode = 1, create = false, format = 0) => {
      const isUnicode = FORMATS[toWhole(format)]
      if (isUnicode === undefined) throw new NotSimulated(`the text format ${format}`)
      const name = real(file)
      // Needed for writing as well: the flags `w` and `a` would quietly create a missing file.
      if (!toFlag(create)) onDisk(() => fs.accessSync(name))
      if (toWhole(mode) === 1) return reader(name, isUnicode, codePage)
      return writer(name, toWhole(mode) === 8 ? 'a' : 'w', isUnicode, codePage)
    },
    FileExists: (file) => fs.statSync(real(file), { throwIfNoEntry: false })?.isFile() ?? false,
    FolderExists: (file) =>
      fs.statSync(real(file), { throwIfNoEntry: false })?.isDirectory() ?? false,
    DeleteFile: (file) => onDisk(() => fs.unlinkSync(real(file))),
    MoveFile: (from, to) => onDisk(() => fs.renameSync(real(from), real(to))),
    // Takes one slash off the folder first, so `C:\Temp\` and `a.txt` give `C:\Temp\a.txt` without
    // a doubled slash.
    BuildPath: (folder, name) => `${toText(folder).replace(/[\\/]$/, '')}\\${toText(name)}`,
    GetFileName: (file) => path.basename(real(file)),
    GetParentFolderName: (file) => toText(file).replace(/[\\/][^\\/]*$/, ''),
    GetSpecialFolder: (which) => {
      if (toWhole(which) !== 2)
        throw new NotSimulated('a special folder other than the temporary one')
      return environment.TEMP
    },
  }
  return new HostObject('FileSystemObject', members)
}

function writer(file, flag, isUnicode, codePage) {
  // The flag `w` empties the file here, before the first Write. The handle stays open until the
  // script calls Close.
  const handle = onDisk(() => fs.openSync(file, flag))
  // An empty file gets its mark at once.
  if (isUnicode && fs.fstatSync(handle).size === 0) fs.writeSync(handle, '\ufeff', null, 'utf16le')
  const write = (value = '') => {
    const text = textArgument(value)
    const bytes = isUnicode ? Buffer.from(text, 'utf16le') : encode(text, codePage)
    // A text that the code page cannot hold is refused, not spoilt.
    if (!isUnicode && decode(bytes, codePage) !== text) throw new ScriptError(5)
    fs.writeSync(handle, bytes)
  }
  return new HostObject('TextStream', {
    Write: write,
    // Checks the value before adding the line end: inside the template Null would become the word
    // "null", and the check in `write` would see an ordinary text.
    WriteLine: (value = '') => write(`${textArgument(value)}\r\n`),
    WriteBlankLines: (lines) => write('\r\n'.repeat(toWhole(lines))),
    Close: () => fs.closeSync(handle),
  })
}

/** Methods of objects take no Null for a text. */
function textArgument(value) {
  if (value === null) throw new ScriptError(13)
  if (typeof value === 'boolean') throw new NotSimulated('writing a bare flag (use CStr)')
  return toText(value)
}

function reader(file, isUnicode, codePage) {
  // The whole file is read on opening, so later changes to it do not show, and Close has nothing
  // to release.
  const bytes = onDisk(() => fs.readFileSync(file))
  let rest = isUnicode ? bytes.toString('utf16le').replace(/^\ufeff/, '') : decode(bytes, codePage)
  const take = (length) => {
    // Reading at the end is an error, not an empty text. This holds for ReadAll on an empty file
    // too, so scripts have to look at AtEndOfStream first.
    if (rest === '') throw new ScriptError(62)
    const taken = rest.slice(0, length)
    rest = rest.slice(length)
    return taken
  }
  return new HostObject('TextStream', {
    ReadAll: () => take(rest.length),
    // The dot stops at a line end, which is taken along but not returned: of "a\r\nb" three
    // characters go, "a" comes back and "b" remains.
    ReadLine: () => take(/^.*(\r?\n)?/.exec(rest)[0].length).replace(/\r?\n$/, ''),
    // A getter, so that each look sees the current `rest`; a plain property would keep the answer
    // from the time of opening.
    get AtEndOfStream() {
      return rest === ''
    },
    Close: () => {},
  })
}

module.exports = { fileSystem }
