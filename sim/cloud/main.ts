/*
 * Starts the simulated cloud from the command line, prints how to use it, and stops it on a signal
 * or when the parent process lets go. A failure on the way, such as an unknown option or a port in
 * use, ends in the handler at the bottom with exit code 1.
 */
import { parseArgs } from 'node:util'
import { deploymentFor } from '../deployment'
import { startCloud } from '.'
import { firstSteps } from './first-steps'

const usage = 'node out/sim/cloud.cjs [--port 4100] [--store shop.json] [--log cloud.jsonl]'

/** Runs until Ctrl-C, or until the program that forked it ends. */
async function main() {
  const { values } = parseArgs({
    options: { port: { type: 'string' }, store: { type: 'string' }, log: { type: 'string' } },
  })
  const port = Number(values.port ?? 4100)
  const log = values.log ?? '.sim/cloud.jsonl'
  const cloud = await startCloud({ port, log, store: values.store, repeatOrdersEvery: 60_000 })
  console.log(`Simulated cloud: ${cloud.url} (log: ${log})`)
  console.log(firstSteps(cloud.store, { isDevelopment: true }).join('\n'))
  if (values.store)
    console.log(`It keeps the shop in ${values.store}: to begin anew, end it and delete that file.`)

  const stop = () => void cloud.stop().then(() => process.exit())
  process.once('SIGINT', stop).once('SIGTERM', stop).once('disconnect', stop)
  // process.send exists only in a process that was started with a channel to its parent; from a
  // shell this does nothing.
  process.send?.(deploymentFor(cloud.url))
}

main().catch((error: NodeJS.ErrnoException) => {
  // Node puts the port on the error of a failed listen, though its type does not declare it.
  const { port } = error as { port?: number }
  console.error(
    error.code === 'EADDRINUSE'
      ? `Port ${port} is taken: end the program that holds it, or choose another with --port (0: any).`
      : `${error.message}\nUsage: ${usage}`,
  )
  process.exit(1)
})
