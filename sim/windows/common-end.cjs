// However a program ends, Windows ends what it has started together with it, but for what was started
// detached. What those have started themselves lives on.
const { spawn } = require('node:child_process')

/** Its input is held open by the program alone, and ends with it. */
const UNTIL_THE_END = `
children=' '
while read -r news pid; do
  case $news in
    started) children="$children$pid " ;;
    ended) children="\${children%% $pid *} \${children#* $pid }" ;;
  esac
done
kill -9 $children`

/** @type {import('node:stream').Writable | undefined} */
let watcher

/** @param {import('node:child_process').ChildProcess} child */
function endTogether(child) {
  const { pid } = child
  if (!pid) return
  watcher ??= startWatcher()
  watcher.write(`started ${pid}\n`)
  // Its id may be given to another program of this machine.
  child.prependOnceListener('exit', () => watcher?.write(`ended ${pid}\n`))
}

function startWatcher() {
  const shell = spawn('/bin/sh', ['-c', UNTIL_THE_END], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  // It ends before the program when the PC is switched off.
  shell.stdin.on('error', () => {})
  // It alone does not keep the program running.
  shell.unref()
  shell.stdin.unref()
  return shell.stdin
}

module.exports = { endTogether }
