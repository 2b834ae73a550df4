/*
 * Exercises the session store from outside: events go in through apply, requests start with calls
 * such as sync, resolve or refresh, and the assertions mostly read the store's data. The functions
 * passed to createTestStore supply the answers to requests. Where the order of events and answers
 * matters, a promise is held open, events are applied in the meantime, and then it is resolved.
 * The cases cover eviction, precedence of events, ancestors, directories, reloading and titles.
 */
import { expect, test, vi } from "vitest"
import type { PermissionRequest } from "#common/records/permission.ts"
import type { Session, SessionStatus, Todo } from "#common/records/session.ts"
import type { MessagePage } from "#renderer/sync/read/reader.ts"
import { isSessionNotFoundError } from "#renderer/sync/session/error.ts"
import { sessionInfoLimit } from "#renderer/sync/session/records.ts"
import { conversationLimit } from "#renderer/sync/session/session-store.ts"
import { sessionTitle } from "#renderer/sync/session/title.ts"
import { event, permission, session, textPart, userMessage } from "#renderer/test/records.ts"
import { createTestStore, flushPromises, notFound } from "#renderer/test/session-store.ts"

const busy = (sessionID: string) => event("session.status", { sessionID, status: { type: "busy" } })
const onePage = async (id: string): Promise<MessagePage> => ({
  items: [{ info: userMessage(`m-${id}`, 1, id), parts: [textPart(`p-${id}`, `m-${id}`, "问", { sessionID: id })] }],
  cursor: undefined
})

test("the oldest records are removed beyond the limit, except for sessions in use and their ancestors", () => {
  const store = createTestStore()
  for (const id of ["root", "running", "asking", "idle", "next"]) store.remember(session(id))
  store.remember(session("pinned", { parentID: "root" }))
  store.pin("pinned")
  store.apply(busy("running"))
  store.apply(event("permission.asked", permission("per_1", "asking")))
  // Six records exist already, so 995 more make 1001, one above the limit of 1000. Exactly one
  // record has to go.
  for (let index = 0; index < sessionInfoLimit - 5; index++) store.remember(session(`s${index}`))
  // The three oldest are preserved, root as the parent of the pinned session, so idle is the first
  // that may be removed. The equally unused next stays, because the limit is then met.
  expect(Object.keys(store.data.info).slice(0, 5)).toEqual(["root", "running", "asking", "next", "pinned"])
})

test("the messages of visible, running and waiting sessions are never removed", async () => {
  const store = createTestStore({ messages: onePage })
  store.pin("s0")
  store.apply(busy("s1"))
  store.apply(event("permission.asked", permission("per_1", "s2")))
  // Loads one conversation more than the limit. Waiting for each one fixes the order of use, which
  // makes s3 the oldest without protection.
  for (let index = 0; index <= conversationLimit; index++) await store.sync(`s${index}`)
  expect(["s0", "s1", "s2", "s3", "s4"].filter((id) => !store.data.message[id])).toEqual(["s3"])
  // Eviction for the limit takes the messages and their parts, but leaves the session's record.
  expect([store.data.part["m-s3"], store.get("s3")?.id]).toEqual([undefined, "s3"])

  // An explicit eviction keeps the open permission request. The deletion below removes it together
  // with the record.
  store.evict("s2")
  expect(store.data.permission["s2"]).toHaveLength(1)
  store.apply(event("session.deleted", { sessionID: "s2", info: session("s2") }))
  expect([store.data.permission["s2"], store.get("s2")]).toEqual([undefined, undefined])
})

test.each([
  event("session.execution.interrupted", { sessionID: "s" }),
  event("session.status", { sessionID: "s", status: { type: "idle" } })
])("the requests of tool calls are removed when $type ends their run", (end) => {
  const store = createTestStore()
  // per_1 and the question belong to this tool call, while per_2 has none and therefore has to
  // outlive the end of the run.
  const tool = { messageID: "m", callID: "c" }
  store.apply(event("permission.asked", { ...permission("per_1"), tool }))
  store.apply(event("permission.asked", permission("per_2")))
  store.apply(event("question.asked", { id: "que_1", sessionID: "s", questions: [], tool }))
  store.apply(end)
  expect(store.data.permission["s"]).toMatchObject([{ id: "per_2" }])
  expect(store.data.question["s"]).toEqual([])
})

test("responses that arrive after an eviction are not stored", async () => {
  // Holds back both answers until the eviction has happened.
  const late = Promise.withResolvers<void>()
  const store = createTestStore({
    session: (id) => late.promise.then(() => session(id)),
    messages: (id) => late.promise.then(() => onePage(id))
  })
  const record = store.resolve("s")
  const synced = store.sync("s")
  // Lets both requests get under way first, so that the eviction hits running requests.
  await flushPromises()
  store.evict("s")
  late.resolve()
  await synced
  // The waiting caller still gets its record, although nothing is stored.
  expect((await record).id).toBe("s")
  expect([store.get("s"), store.data.message["s"], store.history.loading("s")]).toEqual([undefined, undefined, false])
})

test("concurrent callers share one request for a record, and an event during the request takes precedence", async () => {
  const late = Promise.withResolvers<Session>()
  const read = vi.fn(() => late.promise)
  const store = createTestStore({ session: read })
  // The second call is forced, yet it has to join the first request, so the reader is called once.
  const both = Promise.all([store.resolve("s"), store.resolve("s", { force: true })])
  // Arrives while the request is open. The answer below lacks the new title and must not replace
  // it.
  store.apply(event("session.updated", { sessionID: "s", info: session("s", { title: "新标题" }) }))
  late.resolve(session("s"))
  await both
  expect([read.mock.calls.length, store.get("s")?.title]).toEqual([1, "新标题"])
})

test("a session is loaded with its ancestors, and a cycle or a missing session is an error", async () => {
  const parents: Record<string, string> = { c: "b", b: "a", x: "y", y: "x", orphan: "gone" }
  const store = createTestStore({
    session: async (id) =>
      id === "gone" ? Promise.reject(notFound()) : session(id, parents[id] ? { parentID: parents[id] } : {})
  })
  await store.resolve("c")
  // Resolving c loads just its own record. Its parent b is unknown, so there is no lineage to peek
  // at yet.
  expect(store.lineage.peek("c")).toBeUndefined()
  await store.lineage.resolve("c")
  expect(store.lineage.peek("c")?.root.id).toBe("a")
  await expect(store.lineage.resolve("x")).rejects.toThrow("Session parent cycle: x")
  // The failed call above has cached x and y, so peek can now follow the cycle too.
  expect(() => store.lineage.peek("x")).toThrow("Session parent cycle: x")
  // The error names the missing parent and not orphan, which itself was found.
  await expect(store.lineage.resolve("orphan")).rejects.toSatisfy((failure) => isSessionNotFoundError(failure, "gone"))
})

test("events take precedence over the responses to older requests for permissions, questions and statuses", async () => {
  const asks = Promise.withResolvers<PermissionRequest[]>()
  const statuses = Promise.withResolvers<Record<string, SessionStatus>>()
  const store = createTestStore({ permissions: () => asks.promise, statuses: () => statuses.promise })
  // These four events precede the refresh. Those of the refreshed directory may be replaced by its
  // answers, those of the other directory may not.
  store.apply(busy("ended-unseen"), "/论文")
  store.apply(busy("elsewhere"), "/别处")
  store.apply(event("permission.asked", permission("per_0", "ended-unseen")), "/论文")
  store.apply(event("permission.asked", permission("per_9", "elsewhere")), "/别处")

  // The trailing slash must still lead to the same directory as in the events.
  const refreshed = store.activity.refresh("/论文/")
  store.apply(event("permission.asked", permission("per_2")), "/论文")
  // The reply comes before the answer, which still lists per_1. The request must not reappear.
  store.apply(event("permission.replied", { sessionID: "s", requestID: "per_1", reply: "once" }), "/论文")
  store.apply(event("session.status", { sessionID: "ended", status: { type: "idle" } }), "/论文")
  store.apply(busy("began"), "/论文")
  asks.resolve([permission("per_1")])
  statuses.resolve({ s: { type: "busy" }, ended: { type: "busy" } })
  await refreshed

  // per_0 is missing in the answer and has no newer event, so it is gone. per_2 was asked during
  // the refresh and stays, although the answer lacks it.
  expect(Object.values(store.data.permission).flatMap((list) => list.map(({ id }) => id))).toEqual(["per_9", "per_2"])
  // The idle event of ended beats its busy answer, began stays busy through its event, and s comes
  // from the answer. ended-unseen is in neither, so it no longer counts as working.
  expect(Object.keys(store.data.session_status).filter(store.data.session_working)).toEqual(["elsewhere", "began", "s"])
  store.dropRequest("s", "per_2")
  expect(store.data.permission["s"]).toEqual([])
})

test("sessions keep their directory if the server also returns them for another one", async () => {
  const store = createTestStore({
    statuses: async () => ({ s: { type: "busy" }, quiet: { type: "busy" } }),
    permissions: async (directory) => (directory === "/论文" ? [permission("per_1")] : [])
  })
  store.remember(session("quiet", { directory: "/论文" }))
  // Both directories report both sessions as busy. The last refresh, for the directory without
  // permissions, must neither take over the sessions nor clear the permission found before.
  for (const directory of ["/别处", "/论文", "/别处"]) await store.activity.refresh(directory)
  expect(store.data.permission["s"]).toHaveLength(1)
  expect(Object.fromEntries(store.activity.active())).toEqual({ s: "/论文", quiet: "/论文" })
})

test("after missed events, a visible session is reloaded at once, and any other when it is next used", async () => {
  const messages = vi.fn(onePage)
  const todos = vi.fn(async (): Promise<Todo[]> => [])
  const store = createTestStore({ messages, todos })
  store.pin("shown")
  await Promise.all([store.sync("shown"), store.todo("shown"), store.sync("other")])
  messages.mockClear()
  await Promise.all(store.reloadStale())
  expect([messages.mock.calls.map(([id]) => id), todos.mock.calls.length]).toEqual([["shown"], 2])
  expect([store.fresh("shown", 60_000), store.fresh("other", 60_000)]).toEqual([true, false])
  // The session that isn't visible was only marked as outdated, so this call makes the second
  // request since the count was cleared.
  await store.sync("other")
  expect(messages).toHaveBeenCalledTimes(2)
})

// Titles with a generated timestamp count as no title, also on a fork, while other text after the
// same prefix is kept. A fork with the number 2 is shown as 3, the suffix of a subagent is
// removed, and a blank title gives undefined.
test.for([
  ["New session - 2026-12-26T08:00:00.000Z", undefined],
  ["New session - 2026-12-26T08:00:00.000Z (fork #1)", undefined],
  ["New session - 文献综述", "New session - 文献综述"],
  ["苍鹭 (fork #2)", "苍鹭 (3)"],
  ["查文献 (@general subagent)", "查文献"],
  [" ", undefined]
])("the title %j is shown as expected", ([title, shown]) => expect(sessionTitle(title)).toBe(shown))
