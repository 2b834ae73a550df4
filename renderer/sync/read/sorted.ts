// Lists of records that are sorted by id, in the order of the character codes.

import { overwrite, snapshot } from "#renderer/kit/state.ts"

interface Identified {
  readonly id: string
}

export const compareText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)
export const byId = (a: Identified, b: Identified) => compareText(a.id, b.id)

/** Returns the index of the first item whose key is at least `key`, which is also where a new item must be inserted. */
export function binarySearch<Item>(list: readonly Item[], key: string, keyOf: (item: Item) => string) {
  let [low, high] = [0, list.length]
  while (low < high) {
    const middle = (low + high) >>> 1
    if (keyOf(list[middle]!) < key) low = middle + 1
    else high = middle
  }
  return low
}

export function findById<Item extends Identified>(list: readonly Item[] | undefined, id: string) {
  const item = list?.[binarySearch(list, id, idOf)]
  return item?.id === id ? item : undefined
}

/** Inserts or overwrites a record inside of an `update`. An existing record stays the same object. */
export function upsert<Item extends Identified>(list: Item[], item: Item) {
  const index = binarySearch(list, item.id, idOf)
  const known = list[index]
  if (known?.id === item.id) overwrite(known, snapshot(item))
  else list.splice(index, 0, snapshot(item))
}

export function removeById(list: Identified[] | undefined, id: string) {
  if (!list) return
  const index = binarySearch(list, id, idOf)
  if (list[index]?.id === id) list.splice(index, 1)
}

/** Replaces a list inside of an `update`, and keeps the objects of known records. `list` then belongs to the store. */
export function setList<Item>(lists: Record<string, Item[]>, key: string, list: Item[]) {
  const known = lists[key]
  if (known) overwrite(known, list)
  else lists[key] = list
}

const idOf = (item: Identified) => item.id
