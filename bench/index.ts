import { launchTerminal } from '../sim/desktop/launch'
import { createPc, removePc } from '../sim/pc'
import { closeStudio } from '../tests/screens/studio'
import { benchBoard } from './board.bench'
import { benchLook } from './look.bench'
import { benchOrderRoad } from './order-road.bench'
import { benchStart } from './start.bench'

async function main() {
  try {
    for (const bench of [benchStart, benchBoard, benchLook, benchOrderRoad]) {
      for (const line of await bench()) console.log(line)
    }
  } finally {
    await closeStudio()
  }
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
