// Lists of the server's records are kept sorted by id, in plain string order.

import { overwrite, snapshot } from "#renderer/kit/state.ts"

interface Identified {
  readonly id: string
}

export const compareText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)
export const byId = (a: Identified, b: Identified) => compareText(a.id, b.id)

/** The place of the first item whose key is not below `key`: where it is, or where it belongs. */
export function search<Item>(list: readonly Item[], key: string, keyOf: (item: Item) => string) {
  let [low, high] = [0, list.length]
  while (low < high) {
    const middle = (low + high) >>> 1
    if (keyOf(list[middle]!) < key) low = middle + 1
    else high = middle
  }
  return low
}

export function findById<Item extends Identified>(list: readonly Item[] | undefined, id: string) {
  const item = list?.[search(list, id, idOf)]
  return item?.id === id ? item : undefined
}

/** Inside an `update`: puts a copy in. A record that is known keeps its identity. */
export function upsert<Item extends Identified>(list: Item[], item: Item) {
  const index = search(list, item.id, idOf)
  const known = list[index]
  if (known?.id === item.id) overwrite(known, snapshot(item))
  else list.splice(index, 0, snapshot(item))
}

export function removeById(list: Identified[] | undefined, id: string) {
  if (!list) return
  const index = search(list, id, idOf)
  if (list[index]?.id === id) list.splice(index, 1)
}

/** Inside an `update`: sets a list, and keeps the identity of the records that stay. The store owns `list` then. */
export function setList<Item>(lists: Record<string, Item[]>, key: string, list: Item[]) {
  const known = lists[key]
  if (known) overwrite(known, list)
  else lists[key] = list
}

const idOf = (item: Identified) => item.id
