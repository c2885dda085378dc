import { app } from 'electron'
import { benchIntake } from './intake.bench'
import { benchLog } from './log.bench'
import { benchPdf } from './pdf.bench'
import { benchStore } from './store.bench'

/** Runs as the program does, on a simulated PC. */
void app.whenReady().then(async () => {
  for (const bench of [benchStore, benchLog, benchPdf, benchIntake]) {
    for (const line of await bench()) console.log(line)
  }
  app.exit(0)
})
