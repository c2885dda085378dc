import { app } from 'electron'
import { benchLog } from './log.bench'
import { benchStore } from './store.bench'

/** Runs as the program does, on a simulated PC. */
void app.whenReady().then(async () => {
  for (const line of [...(await benchStore()), ...(await benchLog())]) console.log(line)
  app.exit(0)
})
