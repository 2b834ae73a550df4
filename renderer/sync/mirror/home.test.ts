import { createRoot } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { generateID } from "#common/identifier.ts"
import type { Session } from "#common/records/session.ts"
import { createHomeSessionIndexCache } from "#renderer/sync/mirror/home.ts"
import {
  HOME_V2_SESSION_PAGE_LIMIT,
  loadHomeSessionIndex,
  loadLegacyHomeSessionIndex,
  withSidebarRequestTimeout
} from "#renderer/sync/read/session-lists.ts"
import { event, session } from "#renderer/test/records.ts"

const { signal } = new AbortController()

test("pages are loaded until one is not full", async () => {
  const full = Array.from({ length: HOME_V2_SESSION_PAGE_LIMIT }, (_, index) => session(`s${index}`))
  const list = vi
    .fn()
    .mockResolvedValueOnce({ data: full, cursor: { next: "2" } })
    .mockResolvedValueOnce({ data: [session("last")], cursor: { next: "3" } })
  expect(await loadHomeSessionIndex(list, signal)).toHaveLength(full.length + 1)
  expect(list.mock.calls.map(([query]) => query.cursor)).toEqual([undefined, "2"])
})

test.each([
  { cursors: ["7", ""], outcome: 2 },
  { cursors: ["abc"], outcome: "Invalid session index cursor" },
  { cursors: ["7", "7"], outcome: "Invalid session index cursor" }
])(
  "a first-generation server that returns the cursors $cursors has the expected outcome",
  async ({ cursors, outcome }) => {
    const list = vi.fn()
    for (const cursor of cursors)
      list.mockResolvedValueOnce({
        data: [session(cursor)],
        response: { headers: new Headers({ "x-next-cursor": cursor }) }
      })
    const read = loadLegacyHomeSessionIndex({ list }, signal)
    expect(await read.then(({ length }) => length).catch(({ message }) => message)).toBe(outcome)
    expect(list).toHaveBeenCalledTimes(cursors.length)
  }
)

test("a load that ignores its signal is rejected after the time limit", async () => {
  const load = vi.fn((_: AbortSignal) => new Promise(() => {}))
  await expect(withSidebarRequestTimeout(load, signal, 1)).rejects.toMatchObject({ name: "TimeoutError" })
  expect(load.mock.calls[0]?.[0].aborted).toBe(true)
})

function watched() {
  const reads: PromiseWithResolvers<Session[]>[] = []
  const home = createRoot((dispose) => {
    onTestFinished(dispose)
    const home = createHomeSessionIndexCache(() => reads[reads.push(Promise.withResolvers()) - 1]!.promise)
    home.watch()
    return home
  })
  const update = (id: string, more: Partial<Session> = {}) =>
    home.apply(event("session.updated", { sessionID: id, info: session(id, more) }))
  return { home, reads, update, titles: () => home.sessions().map(({ title }) => title) }
}

test("of two conversations that have changed in the same millisecond, the newer one comes first", () => {
  const { home, update } = watched()
  const older = generateID("session")
  const newer = generateID("session")
  for (const id of [older, newer]) update(id)
  expect(home.sessions().map(({ id }) => id)).toEqual([newer, older])
})

test("events during a request are applied to its response, and a deleted session is never listed again", async () => {
  const { home, reads, update, titles } = watched()
  update("new")
  update("b", { time: { created: 1, updated: 2, archived: 2 } })
  home.remove("c")
  reads[0]?.resolve([session("a"), session("b"), session("c"), session("child", { parentID: "a" })])
  await expect.poll(home.status).toBe("loaded")
  expect(titles()).toEqual(["a", "new"])
  expect(home.archived().map(({ id }) => id)).toEqual(["b"])

  home.remove("new")
  update("new")
  update("a", { title: "改名" })
  expect(titles()).toEqual(["改名"])

  const before = home.sessions()
  update("a", { title: "改名", cost: 3, summary: { additions: 1, deletions: 0, files: 1 } })
  expect(home.sessions()).toBe(before)
})

test("only the latest response is used, and a failure doesn't change the list", async () => {
  const { home, reads, titles } = watched()
  const refreshed = home.refresh()
  reads[1]?.resolve([session("新")])
  reads[0]?.resolve([session("旧")])
  await refreshed

  const failed = home.refresh()
  reads[2]?.reject(new Error("断开"))
  await failed
  expect([home.status(), titles()]).toEqual(["failed", ["新"]])
})
