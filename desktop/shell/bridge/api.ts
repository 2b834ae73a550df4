// Builds `window.api` from the table of requests and events.

import { EVENTS, REQUESTS, STORAGE_EXPIRED, type UpdaterState } from "#common/bridge/bridge.ts"
import type { WritingMembers, WritingSelectionState } from "#common/bridge/writing.ts"
import type { WslMembers } from "#common/bridge/wsl.ts"
import { isRecord } from "#common/json.ts"

type Listener<Value> = (event: unknown, value: Value) => void

/** The part of Electron's `ipcRenderer` that is used here. */
interface Channels {
  invoke(channel: string, ...values: unknown[]): Promise<unknown>
  on<Value>(channel: string, listener: Listener<Value>): unknown
  removeListener<Value>(channel: string, listener: Listener<Value>): unknown
}

/**
 * Collects all members under their dotted names in one map, first those with logic of their own,
 * then the plain requests and events, and finally nests them. A name that is set twice keeps the
 * later member.
 */
export function createApi(channels: Channels, getPathForFile: (file: File) => string) {
  let tokenRequest: Promise<unknown> | undefined
  // The promise itself is stored, so calls made before the token arrives share one request. A
  // failure clears it, and the next call asks again.
  const requestToken = () =>
    (tokenRequest ??= channels.invoke(REQUESTS["bridge.storageContext"].channel).catch((error: unknown) => {
      tokenRequest = undefined
      throw error
    }))

  const takeLinks = async () => channels.invoke(REQUESTS["bridge.takeLinks"].channel, await requestToken())
  const members = new Map<string, unknown>([
    ["getPathForFile", getPathForFile],
    ["onDeepLink", createLinkRelay(channels, takeLinks)],
    ["updater.subscribe", createUpdaterRelay(channels)],
    ["quorvel.writing.subscribe", createWritingRelay(channels)],
    ["wslServers.subscribe", createWslRelay(channels)]
  ])
  for (const [name, { channel, scoped }] of Object.entries(REQUESTS)) {
    members.set(name, async (...values: unknown[]) => {
      if (!scoped) return channels.invoke(channel, ...values)
      // The token goes before the page's own values, so the handler of a scoped request can rely
      // on its position.
      const answer = await channels.invoke(channel, await requestToken(), ...values)
      // An expired storage context arrives as an ordinary answer and is turned into an error here,
      // so the page's call rejects instead of returning the marker as data.
      if (isRecord(answer) && answer["isStorageExpired"] === true) throw new Error(STORAGE_EXPIRED)
      return answer
    })
  }
  for (const [name, { channel }] of Object.entries(EVENTS))
    members.set(name, (callback: (value: unknown) => void) => listen(channels, channel, callback))

  // Members under "bridge." are used only by the relays in this module, so the page doesn't get
  // them.
  const { bridge: _hidden, ...api } = nestMembers([...members])
  return api
}

/** Turns names with dots into nested objects. */
function nestMembers(members: (readonly [name: string, member: unknown])[]): Record<string, unknown> {
  const byHead = Map.groupBy(members, ([name]) => name.replace(/\..*/, ""))
  // "quorvel.writing.subscribe" first lands under "quorvel" as "writing.subscribe", then under
  // "writing" as "subscribe", where the name equals its head and the member itself is used. A name
  // can't be both a member and a group: the member would win, and the longer names would be lost.
  return Object.fromEntries(
    [...byHead].map(([head, rows]) => [
      head,
      new Map(rows).get(head) ?? nestMembers(rows.map(([name, member]) => [name.slice(head.length + 1), member]))
    ])
  )
}

/** The callback doesn't get Electron's event, because its `sender` would give the page access to every channel. */
function listen<Value>(channels: Channels, channel: string, callback: (value: Value) => void) {
  // The wrapper is kept for `removeListener`, which needs the same function that was registered.
  const listener: Listener<Value> = (_, value) => callback(value)
  channels.on(channel, listener)
  return () => void channels.removeListener(channel, listener)
}

/** Fetches links from the main process, but only while there is a subscriber. */
function createLinkRelay(channels: Channels, take: () => Promise<unknown>) {
  const callbacks = new Set<(links: string[]) => void>()
  /** Links that were fetched for a subscriber that has unsubscribed meanwhile. */
  const undeliveredLinks: string[] = []

  function deliver(answer: unknown) {
    if (Array.isArray(answer)) undeliveredLinks.push(...answer)
    // Without a subscriber the links stay in the list and go out with the next delivery.
    if (callbacks.size === 0 || undeliveredLinks.length === 0) return
    // The list is emptied before the callbacks run, so a link isn't delivered again by a later
    // answer. All current subscribers get the same array.
    const links = undeliveredLinks.splice(0)
    for (const callback of callbacks) callback(links)
  }
  // A failed fetch is only logged. The next event or the next subscriber triggers another one.
  const fetchLinks = () => void (callbacks.size > 0 && take().then(deliver, console.warn))
  listen(channels, EVENTS["bridge.onLinksWaiting"].channel, fetchLinks)

  return (callback: (links: string[]) => void) => {
    callbacks.add(callback)
    // Links may have arrived before anyone subscribed, and their event won't come again.
    fetchLinks()
    return () => void callbacks.delete(callback)
  }
}

/** Shares one subscription in the main process among all subscribers of a page. */
function createUpdaterRelay(channels: Channels) {
  const callbacks = new Set<(state: UpdaterState) => void>()
  let lastState: UpdaterState | undefined
  let subscription: { requested: Promise<unknown>; stop: () => void } | undefined

  const publish = (state: UpdaterState) => {
    lastState = state
    for (const callback of callbacks) callback(state)
  }

  return async (callback: (state: UpdaterState) => void) => {
    const unsubscribe = () => {
      // A second call finds the callback gone and does nothing. Only the last one to leave ends
      // the subscription.
      if (!callbacks.delete(callback) || callbacks.size > 0) return
      subscription?.stop()
      subscription = undefined
      channels.invoke(REQUESTS["bridge.updaterUnsubscribe"].channel).catch(console.warn)
    }
    // Added before the wait below, so a state that is pushed meanwhile already reaches this
    // subscriber.
    callbacks.add(callback)
    if (lastState) callback(lastState)
    // Set without waiting, so a second subscriber joins this subscription instead of starting
    // another. It listens before it asks, or a state sent right away could be missed.
    subscription ??= {
      stop: listen(channels, EVENTS["bridge.onUpdaterState"].channel, publish),
      requested: channels.invoke(REQUESTS["bridge.updaterSubscribe"].channel).catch(console.warn)
    }
    // Later subscribers wait for the same request. Its failure has been caught, so they still get
    // their `unsubscribe`.
    await subscription.requested
    return unsubscribe
  }
}

/** Fetches the initial state, and ignores it if a newer one has been pushed meanwhile. */
const createWritingRelay =
  (channels: Channels): WritingMembers["quorvel.writing.subscribe"] =>
  (callback, labels) => {
    // Becomes true with the first pushed state, since the answer to the request below may be older
    // and would overwrite it.
    let isOutdated = false
    const stop = listen<WritingSelectionState>(channels, EVENTS["bridge.onWritingState"].channel, (state) => {
      isOutdated = true
      callback(state)
    })
    channels
      .invoke(REQUESTS["bridge.followWriting"].channel, labels)
      .then((state) => state && !isOutdated && callback(state as WritingSelectionState), console.warn)
    return () => {
      // Also stops an initial state that arrives after the subscriber has left.
      isOutdated = true
      stop()
    }
  }

/** Shares one subscription in the main process among all subscribers of a page. */
function createWslRelay(channels: Channels): WslMembers["wslServers.subscribe"] {
  // Holds the `stop` functions and not the callbacks. Each subscription has a new one, so a
  // callback that subscribes twice counts twice.
  const callbacks = new Set<object>()
  const ask = (name: "bridge.wslSubscribe" | "bridge.wslUnsubscribe") =>
    channels.invoke(REQUESTS[name].channel).catch(console.warn)

  return (callback) => {
    const stop = listen(channels, EVENTS["bridge.onWslEvent"].channel, callback)
    callbacks.add(stop)
    if (callbacks.size === 1) void ask("bridge.wslSubscribe")
    return () => {
      stop()
      // `delete` returns false on a repeated call, so the main process is asked to unsubscribe
      // only once.
      if (callbacks.delete(stop) && callbacks.size === 0) void ask("bridge.wslUnsubscribe")
    }
  }
}
