// A three-way merge of stored JSON, so that a window can save its own changes without losing those of other windows.

import { isRecord, parseJson } from "#common/json.ts"

/** The changes of a page: the JSON text before and after them. */
export interface StoreChange {
  base: string
  next: string
}

/** A new value that a window has stored, as it is sent to the other windows. Null if the key was deleted. */
export interface StoreChanged {
  store: string
  key: string
  value: string | null
}

/** Merges the change into the stored text: records by key, lists by item. In case of a conflict, the change wins. */
export function applyStoreChange(storedText: string | null, change: StoreChange) {
  if (storedText === null || storedText === change.base) return change.next
  const theirs = parseJson(storedText)
  if (theirs === undefined) return change.next
  return JSON.stringify(merge(parseJson(change.base), JSON.parse(change.next), theirs))
}

/** `undefined` means absent, both in the arguments and in the result. */
function merge(base: unknown, mine: unknown, theirs: unknown): unknown {
  if (JSON.stringify(base) === JSON.stringify(mine)) return theirs
  if (isRecord(mine) && isRecord(theirs)) return mergeRecords(isRecord(base) ? base : {}, mine, theirs)
  if (Array.isArray(mine) && Array.isArray(theirs)) return mergeLists(Array.isArray(base) ? base : [], mine, theirs)
  return mine
}

type Entries = ReadonlyMap<string, unknown>

function mergeRecords(base: object, mine: object, theirs: object) {
  const entries = (record: object) => new Map(Object.entries(record))
  return Object.fromEntries(mergeEntries(entries(base), entries(mine), entries(theirs)))
}

function mergeEntries(base: Entries, mine: Entries, theirs: Entries) {
  const merged = new Map<string, unknown>()
  for (const key of new Set([...theirs.keys(), ...mine.keys()])) {
    const value = merge(base.get(key), mine.get(key), theirs.get(key))
    if (value !== undefined) merged.set(key, value)
  }
  return merged
}

function mergeLists(baseList: unknown[], myList: unknown[], theirList: unknown[]) {
  const base = byIdentity(baseList)
  const mine = byIdentity(myList)
  const theirs = byIdentity(theirList)
  const merged = mergeEntries(base, mine, theirs)
  const order = (list: Entries, other: Entries) => [...list.keys()].filter((key) => other.has(key))
  const isReordered = order(base, mine).join("\0") !== order(mine, base).join("\0")
  const [leading, joining] = isReordered ? [mine, theirs] : [theirs, mine]
  return mergeOrders(order(leading, merged), order(joining, merged)).map((key) => merged.get(key))
}

/** Maps items to unique keys. Identical items are numbered. */
function byIdentity(list: unknown[]) {
  const counts = new Map<string, number>()
  return new Map(
    list.map((item) => {
      const identity = identify(item)
      const count = counts.get(identity) ?? 0
      counts.set(identity, count + 1)
      return [`${count}:${identity}`, item]
    })
  )
}

/**
 * The identity of an item. One without an id is identified by its whole content, so changing it counts as removing and
 * adding.
 */
function identify(item: unknown): string {
  if (!isRecord(item)) return JSON.stringify(item)
  const server = isRecord(item["http"]) ? item["http"] : item
  return JSON.stringify(item["id"] ?? item["commentID"] ?? item["worktree"] ?? server["url"] ?? item)
}

/**
 * Inserts the keys that only `joining` has into `leading`: each after its predecessor, and appended ones at the end.
 */
function mergeOrders(leading: string[], joining: string[]) {
  const known = new Set(leading)
  const after = new Map<string | undefined, string[]>()
  let predecessor: string | undefined
  let added: string[] = []
  for (const key of joining) {
    if (!known.has(key)) {
      added.push(key)
      continue
    }
    after.set(predecessor, added)
    predecessor = key
    added = []
  }
  return [...(after.get(undefined) ?? []), ...leading.flatMap((key) => [key, ...(after.get(key) ?? [])]), ...added]
}
