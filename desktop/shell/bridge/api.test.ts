import { EventEmitter } from "node:events"
import { expect, test } from "vitest"
import type { DesktopApi } from "#common/bridge.ts"
import { createApi } from "./api.ts"

function page() {
  const calls: unknown[][] = []
  const invoke = async (...call: unknown[]) => (calls.push(call), "token")
  const channels = Object.assign(new EventEmitter(), { invoke })
  return { calls, channels, api: createApi(channels, () => "") as DesktopApi }
}

test("a page leases one storage token, and sends it first with every scoped call", async () => {
  const { api, calls } = page()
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

test("subscribers to updates share one subscription and its last state", async () => {
  const { api, calls, channels } = page()
  const seen: string[] = []
  const leaveFirst = await api.updater.subscribe(({ status }) => seen.push(`first ${status}`))
  channels.emit("updater-state", {}, { status: "idle" })
  const leaveSecond = await api.updater.subscribe(({ status }) => seen.push(`second ${status}`))
  leaveFirst()
  channels.emit("updater-state", {}, { status: "ready" })
  leaveSecond()
  expect(seen).toEqual(["first idle", "second idle", "second ready"])
  expect(calls).toEqual([["updater-subscribe"], ["updater-unsubscribe"]])
})

test("links wait for a subscriber, and are handed over once", () => {
  const { api, channels } = page()
  const seen: string[][] = []
  channels.emit("deep-link", {}, ["甲"])
  api.onDeepLink((links) => seen.push(links))()
  channels.emit("deep-link", {}, ["乙"])
  api.onDeepLink((links) => seen.push(links))
  channels.emit("deep-link", {}, ["丙"])
  expect(seen).toEqual([["甲"], ["乙"], ["丙"]])
})
