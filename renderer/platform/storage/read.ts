// Finds the stored value of a target, also where earlier versions have stored it.

import { isRecord, parseJson } from "#common/json.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import type { ItemStore } from "#renderer/platform/storage/named-store.ts"
import type { PersistTarget } from "#renderer/platform/storage/target.ts"

interface StoredItem {
  store: ItemStore
  key: string
}

/** Returns the item of a resolved target, followed by those in stores of earlier versions. */
export function itemsOf(target: PersistTarget, platform: Platform): [current: StoredItem, ...older: StoredItem[]] {
  const itemIn = (name?: string) => ({ store: platform.storage(name), key: target.key })
  const older = (target.legacyStorageNames ?? []).map(itemIn)
  if (!target.draft) return [itemIn(target.storage), ...older]
  return [
    { store: platform.draftStore, key: `${target.storage ?? "default"}:${target.key}` },
    itemIn(target.storage),
    ...older
  ]
}

/** Returns the stored JSON text, and moves it here if it is in an older item. Rejects if a store can't be read. */
export async function readStored(target: PersistTarget, platform: Platform) {
  const [current, ...older] = itemsOf(target, platform)
  const legacy = (target.legacy ?? []).map((key) => ({ store: platform.storage(), key }))
  const text = await current.store.getItem(current.key)
  if (text !== null) return isUsable(text, current) ? text : null

  for (const item of [...older, ...legacy]) {
    const found = await item.store.getItem(item.key)
    if (found === null || !isUsable(found, item)) continue
    await current.store.setItem(current.key, found)
    await removeStoredItem(item)
    // Reads it again, because the draft store has moved the images out of it.
    return (await current.store.getItem(current.key)) ?? found
  }
  return null
}

export const removeStoredItem = (item: StoredItem) =>
  item.store.removeItem(item.key).catch(logFailure(`remove the stored "${item.key}"`))

/** Parses and migrates a stored text, and completes it with the defaults. */
export function normalize<T extends object>(defaults: T, text: string | null, migrate?: PersistTarget["migrate"]) {
  const stored = text === null ? undefined : parseJson(text)
  const value = stored !== undefined && migrate ? migrate(stored) : stored
  return withDefaults(structuredClone(defaults), value) as T
}

/** Replaces values of another type than the default, which would crash every start. A null default accepts all. */
function withDefaults(defaults: unknown, value: unknown): unknown {
  if (value === undefined) return defaults
  if (Array.isArray(defaults)) return Array.isArray(value) ? value : defaults
  if (defaults === null || defaults === undefined) return value
  if (!isRecord(defaults)) return typeof value === typeof defaults ? value : defaults
  if (!isRecord(value)) return defaults
  const known = Object.entries(defaults).map(([key, fallback]) => [key, withDefaults(fallback, value[key])])
  return { ...defaults, ...value, ...Object.fromEntries(known) }
}

function isUsable(text: string, item: StoredItem) {
  if (parseJson(text) !== undefined) return true
  console.warn(`The stored "${item.key}" is not JSON and is dropped`)
  void removeStoredItem(item)
  return false
}
