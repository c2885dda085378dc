// What a command started ends with it, however it ends.
import fs from 'node:fs'

const startedByNpm = runsUnderNpm()

/** Hands on the signals, and ends the child when npm was killed, which tells nobody. */
export function endWith(child) {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => child.kill(signal))
  }
  if (!startedByNpm) return
  const watching = setInterval(() => {
    if (runsUnderNpm()) return
    clearInterval(watching)
    child.kill()
  }, 300)
  watching.unref()
}

/** There may be a shell between. Known on Linux only. */
function runsUnderNpm(pid = process.ppid) {
  try {
    const [, name, parent] = /\((.*)\) \S (\d+)/s.exec(fs.readFileSync(`/proc/${pid}/stat`, 'utf8'))
    return name.startsWith('npm') || runsUnderNpm(parent)
  } catch {
    return false
  }
}
