/**
 * Maps a list with at most `limit` calls at a time; the results stand in the order of the items. After
 * a failure the remaining items are still mapped, unheard: mappers had better answer with a value.
 */
export async function mapWithConcurrency<Item, Result>(
  items: readonly Item[],
  limit: number,
  mapper: (item: Item, index: number) => Promise<Result>,
): Promise<Result[]> {
  const list: readonly Item[] = Array.isArray(items) ? items : []
  const results = new Array<Result>(list.length)
  const waiting = list.entries()
  const work = async () => {
    // All of them draw from this one iterator.
    for (const [index, item] of waiting) results[index] = await mapper(item, index)
  }
  const workers = Math.max(1, Math.min(limit || 1, list.length))
  await Promise.all(Array.from({ length: workers }, work))
  return results
}
