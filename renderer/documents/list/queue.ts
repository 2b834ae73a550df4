const MAX_AT_ONCE = 4

/** Processes the items with limited concurrency. `work` may append further items to the list. */
export async function processConcurrently<Item>(
  items: Item[],
  isWanted: () => boolean,
  work: (item: Item) => Promise<unknown>
) {
  async function worker() {
    for (let item = items.shift(); item !== undefined && isWanted(); item = items.shift()) await work(item)
  }
  await Promise.all(Array.from({ length: Math.min(MAX_AT_ONCE, items.length) }, worker))
}
