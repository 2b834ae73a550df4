/*
 * Tests the API of a page against an event emitter that stands in for Electron's channels.
 * `invoke` plays the requests to the main process, and `emit` plays the events pushed from it. The
 * tests check mainly how often the main process is asked, since several callers on a page share
 * one token or one subscription.
 */
import { EventEmitter } from "node:events"
import { setImmediate } from "node:timers/promises"
import { expect, test } from "vitest"
import type { DesktopApi } from "#common/bridge/bridge.ts"
import { createApi } from "#desktop/shell/bridge/api.ts"

function page() {
  const calls: unknown[][] = []
  // Answers every request with "token", so the same function serves the token request and all
  // others.
  const invoke = async (...call: unknown[]) => (calls.push(call), "token")
  const channels = Object.assign(new EventEmitter(), { invoke })
  return { calls, channels, api: createApi(channels, () => "") as DesktopApi }
}

test("a page gets one storage token, and sends it first with every scoped call", async () => {
  const { api, calls } = page()
  // Both calls start before the token has arrived, so the second must join the pending request
  // instead of sending its own.
  await Promise.all([api.storeGet("s", "k"), api.quorvel.managedWorkspace.ensure("w")])
  await api.relaunch()
  expect(calls).toEqual([
    ["storage-context"],
    ["store-get", "token", "s", "k"],
    ["managed-workspace-ensure", "token", "w"],
    ["relaunch"]
  ])
  expect(api).not.toHaveProperty("bridge")
})

test("all subscribers to updates share one subscription, and new ones get its last state", async () => {
  const { api, calls, channels } = page()
  const seen: string[] = []
  const leaveFirst = await api.updater.subscribe(({ status }) => seen.push(`first ${status}`))
  channels.emit("updater-state", {}, { status: "idle" })
  // No event is emitted for the second subscriber. Its "idle" comes from the state that the relay
  // remembers.
  const leaveSecond = await api.updater.subscribe(({ status }) => seen.push(`second ${status}`))
  leaveFirst()
  channels.emit("updater-state", {}, { status: "ready" })
  leaveSecond()
  expect(seen).toEqual(["first idle", "second idle", "second ready"])
  expect(calls).toEqual([["updater-subscribe"], ["updater-unsubscribe"]])
})

test("links are fetched only while there is a subscriber, and delivered only once", async () => {
  const waiting: string[] = []
  // `splice(0)` empties the list, so a link can be taken only once, as with the real request.
  const invoke = async (channel: string) => (channel === "take-deep-links" ? waiting.splice(0) : "token")
  const channels = Object.assign(new EventEmitter(), { invoke })
  const api = createApi(channels, () => "") as DesktopApi
  const seen: string[][] = []
  const subscribe = () => api.onDeepLink((links) => seen.push(links))
  async function arrive(link: string) {
    waiting.push(link)
    channels.emit("deep-link", {}, null)
    // Lets the promises of a fetch run to their end before the test goes on.
    await setImmediate()
  }

  await arrive("甲")
  expect(waiting).toEqual(["甲"])
  // Subscribes and leaves at once, while the fetch still waits for the token. By the time it takes
  // the links, 乙 has been added too, so it gets both. Nobody is subscribed then, and they are kept
  // for the next subscriber, who receives them in one array.
  subscribe()()
  await arrive("乙")
  subscribe()
  await setImmediate()
  await arrive("丙")
  expect(seen).toEqual([["甲", "乙"], ["丙"]])
})

test("all subscribers to WSL servers share one subscription, which ends with the last of them", () => {
  const { api, calls, channels } = page()
  const seen: string[] = []
  const leave = ["first", "second"].map((name) => api.wslServers.subscribe(({ type }) => seen.push(`${name} ${type}`)))
  leave[0]?.()
  // Leaving twice must not count as the departure of the second subscriber.
  leave[0]?.()
  channels.emit("wsl-servers-event", {}, { type: "state" })
  leave[1]?.()
  expect(seen).toEqual(["second state"])
  expect(calls).toEqual([["wsl-servers-subscribe"], ["wsl-servers-unsubscribe"]])
})
