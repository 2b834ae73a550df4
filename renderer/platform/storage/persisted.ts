import { type Accessor, getOwner, onCleanup } from "solid-js"
import type { State } from "#renderer/kit/state.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { type Platform, usePlatform } from "#renderer/platform/platform.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { itemsOf, removeStoredItem } from "#renderer/platform/storage/read.ts"
import { createStoredState, type StoredState } from "#renderer/platform/storage/stored-state.ts"
import { Persist, type PersistTarget, resolveTarget } from "#renderer/platform/storage/target.ts"

/** True once the first read has ended. If it fails, the state keeps its defaults. */
export type Ready = Accessor<boolean> & { promise: Promise<void> }
export type Persisted<T> = readonly [...State<T>, ready: Ready]

/**
 * A `createState` that survives a restart. All callers with the same target share one state in a page.
 *
 * Changes made before the stored value is loaded show at once, and are then repeated on that value. So a change must
 * depend only on its draft: `draft.list.push(item)`, not `draft.list = [...listReadEarlier, item]`.
 */
export function persisted<T extends object>(
  target: PersistTarget | string,
  defaults: T,
  platform: Platform = usePlatform()
): Persisted<T> {
  const stored = openState(resolveTarget(target, platform), defaults, platform)
  const release = stored.hold()
  if (getOwner()) onCleanup(release)
  return [stored.state, stored.update, stored.ready]
}

/** Deletes the value and any waiting write. A state in use returns to its defaults. Legacy keys stay. */
export function removePersisted(target: PersistTarget, platform: Platform = usePlatform()) {
  const resolved = resolveTarget(target, platform)
  statesOf(platform).get(addressOf(resolved))?.forget()
  for (const item of itemsOf(resolved, platform)) void removeStoredItem(item)
}

/** Deletes everything that is stored for a session: its unsent and queued prompts, and its whole store. */
export function removeSessionStore(scope: ServerScope, directory: string, sessionID: string, platform: Platform) {
  const targetOf = (key: string) => Persist.serverSession(scope, directory, sessionID, key)
  for (const key of ["prompt", "followups"]) removePersisted(Persist.prompt(targetOf(key)), platform)
  const { storage, legacyStorageNames = [] } = targetOf("")
  for (const [address, stored] of statesOf(platform)) if (JSON.parse(address)[0] === storage) stored.forget()
  for (const name of [storage, ...legacyStorageNames])
    platform.storage(name).clear().catch(logFailure("delete what was stored for a session"))
}

/** For a target that all windows change: reads, changes and writes it while holding a lock. */
export async function updateUnderLock<T extends object>(
  target: PersistTarget,
  defaults: T,
  change: (draft: T) => void,
  platform: Platform
) {
  const resolved = resolveTarget(target, platform)
  const stored = openState(resolved, defaults, platform)
  const release = stored.hold()
  const step = () => stored.updateStored(change)
  // Locks need a secure context, which a page loaded over plain HTTP from another computer is not.
  await (isSecureContext ? navigator.locks.request(`store:${addressOf(resolved)}`, step) : step()).finally(release)
}

/** Sends all waiting writes now. Resolves when they have succeeded or failed. */
export async function flushPersisted(platform: Platform) {
  await Promise.all([...statesOf(platform).values()].map((stored) => stored.flush()))
}

/** For a closing page, which can't wait for a running write. */
export function flushPersistedAtOnce(platform: Platform) {
  for (const stored of statesOf(platform).values()) stored.flushAtOnce()
}

function openState<T extends object>(target: PersistTarget, defaults: T, platform: Platform) {
  const states = statesOf(platform)
  const address = addressOf(target)
  const known = states.get(address) as StoredState<T> | undefined
  if (known) return known
  // The state stays in the map until its last write has finished, so that the next caller doesn't read an older text.
  const stored: StoredState<T> = createStoredState(target, defaults, platform, (inUse) => {
    if (inUse && !states.has(address)) states.set(address, stored)
    if (!inUse && states.get(address) === stored) states.delete(address)
  })
  return stored
}

const addressOf = (target: PersistTarget) => JSON.stringify([target.storage, target.key, target.draft ?? false])

type States = Map<string, Pick<StoredState<object>, "flush" | "flushAtOnce" | "forget">>
const statesByPlatform = new WeakMap<Platform, States>()

function statesOf(platform: Platform) {
  const known = statesByPlatform.get(platform)
  if (known) return known
  const states: States = new Map()
  statesByPlatform.set(platform, states)
  // By "pagehide" the page may have been replaced, and the main process no longer receives its messages.
  window.addEventListener("beforeunload", () => flushPersistedAtOnce(platform))
  window.addEventListener("pagehide", () => flushPersistedAtOnce(platform))
  return states
}
