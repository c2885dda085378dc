import { launchTerminal } from '../sim/desktop/launch'
import { createPc, removePc } from '../sim/pc'
import { benchStart } from './start.bench'

async function main() {
  for (const line of await benchStart()) console.log(line)
  const pc = createPc()
  const { process: inside } = launchTerminal(pc, {
    entry: 'out/bench/inside.cjs',
    output: 'pipe',
  })
  inside.stdout?.pipe(process.stdout)
  inside.stderr?.pipe(process.stderr)
  await new Promise((resolve) => inside.once('close', resolve))
  removePc(pc)
}

void main()
