import path from 'node:path'

/**
 * On many PCs some installer has cut Windows' own folders out of the PATH, or left `%SystemRoot%` in it as
 * plain text. The Start menu finds Windows' commands all the same; a program that starts them by name
 * fails, and no printer can be asked any more.
 */
export function findWindowsCommands(): void {
  const { SystemRoot, PATH = '' } = process.env
  if (!SystemRoot) return
  const system32 = path.join(SystemRoot, 'System32')
  const known = PATH.split(path.delimiter).filter(Boolean)
  const names = new Set(known.map((folder) => path.join(folder, '.').toLowerCase()))
  const missing = [system32, path.join(system32, 'WindowsPowerShell', 'v1.0')].filter(
    (folder) => !names.has(folder.toLowerCase()),
  )
  process.env.PATH = [...known, ...missing].join(path.delimiter)
}
