import { notBuilt } from '../../shared/not-built'

/** Maps a list with at most `limit` calls at a time; the results stand in the order of the items. */
export function mapWithConcurrency<Item, Result>(
  ...args: [
    items: readonly Item[],
    limit: number,
    mapper: (item: Item, index: number) => Promise<Result>,
  ]
): Promise<Result[]> {
  return notBuilt('mapWithConcurrency', args)
}
