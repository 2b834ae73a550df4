import { type Accessor, getOwner, onCleanup } from "solid-js"
import type { State } from "#renderer/kit/state.ts"
import { failed } from "#renderer/platform/failed.ts"
import { type Platform, usePlatform } from "#renderer/platform/platform.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"
import { discard, placesOf } from "#renderer/platform/storage/read.ts"
import { createStoredState, type StoredState } from "#renderer/platform/storage/stored-state.ts"
import { Persist, type PersistTarget, resolveTarget } from "#renderer/platform/storage/target.ts"

/** True once the first read has ended. After a failed one the state goes on with its defaults. */
export type Ready = Accessor<boolean> & { promise: Promise<void> }
export type Persisted<T> = readonly [...State<T>, ready: Ready]

/**
 * `createState` that survives a restart. All who ask for one target in a page share one state.
 *
 * A change made before the stored value is there shows at once and is run again on that value, so it must work from
 * its draft alone: `draft.list.push(item)`, not `draft.list = [...listReadEarlier, item]`.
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

/** Deletes the value with its waiting write; a state that is in use returns to its defaults. Legacy keys stay. */
export function removePersisted(target: PersistTarget, platform: Platform = usePlatform()) {
  const resolved = resolveTarget(target, platform)
  statesOf(platform).get(addressOf(resolved))?.forget()
  for (const place of placesOf(resolved, platform)) void discard(place)
}

/** Deletes all that is stored for one session: its unsent and waiting prompts, and its whole store. */
export function removeSessionStore(scope: ServerScope, directory: string, sessionID: string, platform: Platform) {
  const targetOf = (key: string) => Persist.serverSession(scope, directory, sessionID, key)
  for (const key of ["prompt", "followups"]) removePersisted(Persist.prompt(targetOf(key)), platform)
  const { storage, legacyStorageNames = [] } = targetOf("")
  for (const [address, stored] of statesOf(platform)) if (JSON.parse(address)[0] === storage) stored.forget()
  for (const name of [storage, ...legacyStorageNames])
    platform.storage(name).clear().catch(failed("delete what was stored for a session"))
}

/** For a target that all windows change: reads, changes and writes it while no other window does. */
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
  // A page that is served without encryption from another computer has no locks.
  await (isSecureContext ? navigator.locks.request(`store:${addressOf(resolved)}`, step) : step()).finally(release)
}

/** Sends all waiting writes now. Resolves when they have been stored or have failed. */
export async function flushPersisted(platform: Platform) {
  await Promise.all([...statesOf(platform).values()].map((stored) => stored.flush()))
}

/** For a page that is going, and can't wait for a write that is under way. */
export function flushPersistedAtOnce(platform: Platform) {
  for (const stored of statesOf(platform).values()) stored.flushAtOnce()
}

function openState<T extends object>(target: PersistTarget, defaults: T, platform: Platform) {
  const [states, address] = [statesOf(platform), addressOf(target)]
  const known = states.get(address) as StoredState<T> | undefined
  if (known) return known
  // It stays listed until its last write has landed, so that whoever asks next doesn't read an older text.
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
  // By "pagehide" the page may have been replaced, and the main process no longer hears it.
  window.addEventListener("beforeunload", () => flushPersistedAtOnce(platform))
  window.addEventListener("pagehide", () => flushPersistedAtOnce(platform))
  return states
}
