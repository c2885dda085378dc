import { FetchTurn } from './fetch-turn'

/** While one waits for an answer, the other uses the line. */
const SHORT_ONES_AT_ONCE = 2
/** Of a kind, with slow ones. Where the line itself is slow, each one more holds up the first. */
const MOST_AT_ONCE = 3
/** Then a long one does not wait for short ones any more. */
const LONGEST_WAIT_MS = 5 * 60_000

/**
 * After an outage hundreds of orders come at once. If all of them shared the line, the first would print last. So they
 * fetch their files in turns, as they came, and long ones when no short one is left: a page must not wait for a photo
 * book.
 */
export class FetchTurns {
  /** as they came */
  private readonly turns = new Set<FetchTurn>()

  /** Fails when `isWanted` does not hold any more when the turn comes. */
  async take<Result>(
    isWanted: () => boolean,
    fetch: (turn: FetchTurn) => Promise<Result>,
  ): Promise<Result> {
    const turn = new FetchTurn(isWanted, () => this.letBegin())
    this.turns.add(turn)
    try {
      await turn.wait()
      return await fetch(turn)
    } finally {
      turn.end()
      this.turns.delete(turn)
      this.letBegin()
    }
  }

  /** To be called whenever one has come or ended, is found to be long or slow, or does not use the line. */
  private letBegin() {
    const [short] = this.find('waits', false)
    if (short && this.hasRoom(false, SHORT_ONES_AT_ONCE)) short.begin()
    const [long] = this.find('waits', true)
    if (!long || !this.hasRoom(true, 1)) return
    const isLate = performance.now() - long.since > LONGEST_WAIT_MS
    if (isLate || (!short && this.hasRoom(false, 1))) long.begin()
  }

  /** Slow ones do not keep the next from beginning: their server may be slow, and the line free. */
  private hasRoom(isLong: boolean, usual: number) {
    const fetching = this.find('fetches', isLong)
    const quick = fetching.filter(({ isSlow }) => !isSlow)
    return quick.length < usual && fetching.length < MOST_AT_ONCE
  }

  private find(state: FetchTurn['state'], isLong: boolean) {
    return [...this.turns].filter((turn) => turn.state === state && turn.isLong === isLong)
  }
}
