import { FetchTurn } from './fetch-turn'

/** While one waits for an answer, the other uses the line. */
const SHORT_ONES_AT_ONCE = 2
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

  /** To be called whenever one has come or ended, is found to be long or does not use the line. */
  private letBegin() {
    const find = (state: FetchTurn['state'], isLong: boolean) =>
      [...this.turns].filter((turn) => turn.state === state && turn.isLong === isLong)
    const [short] = find('waits', false)
    const { length } = find('fetches', false)
    if (short && length < SHORT_ONES_AT_ONCE) short.begin()
    const [long] = find('waits', true)
    if (!long || find('fetches', true).length) return
    const isLate = performance.now() - long.since > LONGEST_WAIT_MS
    if (isLate || (!short && !length)) long.begin()
  }
}
