import type { Arrivals, PrintService, Question, Reply } from './questions'

const WATCH_INTERVAL_MS = 50

/** Answers what the program asks, as a process of its own. */
export function answerQuestions(service: PrintService) {
  const watches = new Map<number, Arrivals>()
  // The program may have gone; without a callback that would be an error of this process.
  const tell = (reply: Reply) => process.send?.(reply, undefined, undefined, () => {})
  const tellArrivals = () => {
    for (const [id, watch] of watches) if (watch.hasCome()) tell({ hasCome: id })
  }

  const answer = async ({ id, ask, printerName }: Question) => {
    if (ask === 'endWatch') {
      const watch = watches.get(id)
      // Windows may give its number to something else at once.
      watches.delete(id)
      await watch?.close()
    } else if (ask === 'watchArrivals') watches.set(id, await service.watchArrivals(printerName))
    else return service[ask](printerName)
  }
  process.on('message', async (question: Question) => {
    const end = await answer(question).then(
      (value) => ({ value }),
      ({ message }: Error) => ({ error: message }),
    )
    // A job that is gone from a list came before that.
    tellArrivals()
    tell({ id: question.id, ...end })
  })
  setInterval(tellArrivals, WATCH_INTERVAL_MS)
  // An ordinary end would wait for the threads that hang.
  process.once('disconnect', () => process.kill(process.pid, 'SIGKILL'))
  tell({ isReady: true })
}
