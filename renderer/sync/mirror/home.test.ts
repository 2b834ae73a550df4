import { QueryClient } from "@tanstack/solid-query"
import { expect, test, vi } from "vitest"
import { sessionInfo } from "#renderer/sync/server/api/v1/session.ts"
import { event, session } from "#renderer/test/records.ts"
import {
  createHomeSessionIndexCache,
  HOME_V2_SESSION_PAGE_LIMIT,
  type HomeSessionIndex,
  loadHomeSessionIndex
} from "./home.ts"

test("the index is read up to its first short page", async () => {
  const full = Array.from({ length: HOME_V2_SESSION_PAGE_LIMIT }, (_, index) => sessionInfo(session(`s${index}`)))
  const list = vi
    .fn()
    .mockResolvedValueOnce({ data: full, cursor: { next: "2" } })
    .mockResolvedValueOnce({ data: [sessionInfo(session("child", { parentID: "s1" }))], cursor: { next: "3" } })
  expect((await loadHomeSessionIndex(list)).sessions).toHaveLength(full.length)
  expect(list.mock.calls.map(([query]) => query.cursor)).toEqual([undefined, "2"])
})

test("events during a read are laid over its answer, and a removed session stays hidden", async () => {
  const client = new QueryClient()
  const home = createHomeSessionIndexCache(client, "local")
  const update = (id: string, more = {}) =>
    home.apply(event("session.updated", { sessionID: id, info: session(id, more) }))
  const shown = () =>
    home.sessions(client.getQueryData(home.indexKey), client.getQueryData(home.eventsKey)).map(({ title }) => title)
  update("before anybody asks")

  const read = Promise.withResolvers<HomeSessionIndex>()
  const eventSequence = home.eventSequence()
  const loaded = client.fetchQuery({ queryKey: home.indexKey, queryFn: () => read.promise })
  update("new")
  update("b", { time: { created: 1, updated: 2, archived: 2 } })
  read.resolve({ sessions: [session("a"), session("b")], eventSequence })
  await loaded
  home.complete(eventSequence)
  expect(shown()).toEqual(["a", "new"])

  home.remove("new")
  update("new")
  update("a", { title: "改名" })
  expect(shown()).toEqual(["改名"])
})
