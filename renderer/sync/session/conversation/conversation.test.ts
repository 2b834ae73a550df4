/*
 * Checks how a session's conversation is paged, merged with live events and kept current, through
 * the public methods of a test store. Each test hands fake `messages` and `message` readers to the
 * store, starts syncs, applies events, and compares what the store then holds with `textsOf`.
 * Several tests hold a response back with a promise they resolve themselves, so that events or a
 * second load fall between request and response. The order of their calls and flushes is therefore
 * part of what they test.
 */
import { createComputed, createRoot } from "solid-js"
import { expect, test, vi } from "vitest"
import { LONG_DATA_URL_LENGTH } from "#common/limits.ts"
import type { StoredMessage } from "#common/records/message.ts"
import type { MessagePage } from "#renderer/sync/read/reader.ts"
import { readConversation, readPartText } from "#renderer/sync/session/data.ts"
import { answer, event, textPart, userMessage } from "#renderer/test/records.ts"
import { createTestStore, flushPromises, notFound, textsOf } from "#renderer/test/session-store.ts"

const prompt = (number: number): StoredMessage => ({
  info: userMessage(`m${number}`, number),
  parts: [textPart(`p${number}`, `m${number}`, `${number}`)]
})
const prompts = (count: number) => Array.from({ length: count }, (_, index) => prompt(index + 1))
/**
 * Without an `offset`, the cast lets `undefined` through the event's type, as if an older server
 * had sent the delta.
 */
const delta = (number: number, text: string, offset?: number) =>
  event("message.part.delta", {
    sessionID: "s",
    messageID: `m${number}`,
    partID: `p${number}`,
    field: "text",
    delta: text,
    offset: offset as number
  })

/**
 * Here a cursor is the index at which the next older page ends. Of 70 messages with a limit of 60,
 * the first page has indexes 10 to 69 and the cursor "10"; the next has 0 to 9 and no cursor. The
 * array is read at each call, so a test can append or replace messages between requests.
 */
function pagesOf(all: StoredMessage[]) {
  return vi.fn(async (_: string, limit: number, before?: string): Promise<MessagePage> => {
    const end = before === undefined ? all.length : Number(before)
    return { items: all.slice(Math.max(0, end - limit), end), cursor: end > limit ? String(end - limit) : undefined }
  })
}

test("500 messages are loaded in pages, and reloading the newest ones keeps the others", async () => {
  const messages = pagesOf(prompts(500))
  const store = createTestStore({ messages })
  // The concurrent calls share one read, and the later call finds the conversation fresh, so a
  // single request is expected.
  await Promise.all([store.sync("s"), store.sync("s")])
  await store.sync("s")
  expect(messages.mock.calls).toEqual([["s", 60]])

  // The page size follows the number of loaded messages, from 60 up to the limit of 200. With 60,
  // 120, 240 and 440 loaded, the limits are 60, 120, 200 and 200, which gives the cursors 440,
  // 380, 260 and 60. Each pair of calls must again send one request.
  while (store.history.more("s")) await Promise.all([store.history.loadMore("s"), store.history.loadMore("s")])
  await store.history.loadMore("s")
  expect(messages.mock.calls.slice(1).map((call) => Number(call[2]))).toEqual([440, 380, 260, 60])

  const first = store.data.message["s"]?.[0]
  const last = store.data.part["m500"]?.[0]
  // 500 messages are loaded, but the request is capped at 200. That page starts at m301, inside
  // the loaded range, so the older messages and the knowledge that nothing precedes them are kept.
  // The `toBe` checks require unchanged messages and parts to stay the same objects.
  await store.sync("s", { force: true })
  expect(messages).toHaveBeenLastCalledWith("s", 200)
  expect(textsOf(store)).toEqual(Array.from({ length: 500 }, (_, index) => `${index + 1}`))
  expect(store.history.more("s")).toBe(false)
  expect(store.data.message["s"]?.[0]).toBe(first)
  expect(store.data.part["m500"]?.[0]).toBe(last)
})

test("the rest of a turn can be read whose prompt alone came with the first page", async () => {
  const steps = Array.from({ length: 150 }, (_, index) => ({
    info: answer(`a${index}`, 100 + index, "m2"),
    parts: [textPart(`t${index}`, `a${index}`, "步")]
  }))
  // The first page holds the last 60 of 152 messages, which are a90 to a149. Their prompt m2 is
  // not among them and is read by its id, hence 61 messages.
  const all = [...prompts(2), ...steps]
  const store = createTestStore({ messages: pagesOf(all), message: async () => prompt(2) })
  await store.sync("s")
  expect(store.data.message["s"]?.length).toBe(61)
  const rest: string[] = []
  // Pages arrive from newest to oldest, so each is put in front. Here one page with the 92 older
  // messages is enough: it contains m2, which ends the reading, and m1 and m2 themselves are
  // filtered out. The store must still have 61 messages afterwards, because these pages are only
  // handed to the caller.
  for await (const page of store.history.readRestOfTurn("s", "m2")) rest.unshift(...page.map(({ info }) => info.id))
  expect(rest).toEqual(steps.slice(0, 90).map(({ info }) => info.id))
  expect(store.data.message["s"]?.length).toBe(61)
})

test("a forced sync starts after the running request for older messages", async () => {
  const all = prompts(70)
  const messages = pagesOf(all)
  const store = createTestStore({ messages })
  await store.sync("s")
  const older = Promise.withResolvers<MessagePage>()
  // Must be set before `loadMore`, so that the request for older messages is the one that hangs.
  messages.mockReturnValueOnce(older.promise)
  void store.history.loadMore("s")
  const forced = store.sync("s", { force: true })
  // Added after the forced sync was called but before its request is sent. Reads of a conversation
  // run one after the other, so the sync is still waiting and its page will include m71.
  all.push(prompt(71))
  await flushPromises()
  expect([messages.mock.calls.length, store.history.loading("s")]).toEqual([2, true])

  older.resolve({ items: all.slice(0, 10), cursor: undefined })
  await forced
  expect([textsOf(store)?.length, store.history.loading("s")]).toEqual([71, false])
})

test("a prefetch sends no request if enough recent messages are loaded", async () => {
  const messages = pagesOf(prompts(30))
  const store = createTestStore({ messages })
  // Only 10 messages are requested, which leaves a cursor. That is why 10 counts as covered and 20
  // doesn't; had the page reached the first message, any count would be covered.
  await store.prefetch("s", 10)
  await store.prefetch("s", 10)
  expect([messages.mock.calls.length, store.shouldPrefetch("s", 10), store.shouldPrefetch("s", 20)]).toEqual([
    1,
    false,
    true
  ])
})

// A string as the expected value is part of the error message, an array is the shown texts. A
// deleted prompt counts as absent and its answer is still shown, whereas other failures reject the
// whole page before anything is stored.
test.for([
  ["can be loaded", async () => prompt(1), ["1", "答"]],
  ["was deleted", () => Promise.reject(notFound()), ["答"]],
  ["can't be loaded", () => Promise.reject(new Error("no")), "no"],
  ["isn't a prompt", async () => ({ info: answer("m1", 1, "m0"), parts: [] }), "not a user message: m1"]
] as const)("an answer is handled whose prompt is not in the page and %s", async ([, message, expected]) => {
  const items = [{ info: answer("m9", 9, "m1"), parts: [textPart("p9", "m9", "答")] }]
  const store = createTestStore({ message, messages: async () => ({ items, cursor: "9" }) })
  if (typeof expected === "string") await expect(store.sync("s")).rejects.toThrow(expected)
  else await store.sync("s")
  expect(textsOf(store)).toEqual(typeof expected === "string" ? undefined : expected)
})

test("a delta is added at its offset, and a missed one reloads the message without losing later ones", async () => {
  const reread = Promise.withResolvers<StoredMessage>()
  const message = vi.fn(() => reread.promise)
  const store = createTestStore({ messages: pagesOf(prompts(1)), message })
  await store.sync("s")
  // The text starts as "1". The first delta overlaps it by one character and adds only "一", the
  // second is already contained, and the third starts at 3 while the text has length 2, so a gap
  // is found and the message is read again.
  for (const next of [delta(1, "1一", 0), delta(1, "一", 1), delta(1, "三", 3)]) store.apply(next)
  // Lets the reread begin, so that the next delta is recorded while it runs and can be applied to
  // its response.
  await flushPromises()
  store.apply(delta(1, "四", 4))
  expect(textsOf(store)).toEqual(["1一"])

  // The response has length 4, so the recorded delta with offset 4 now fits.
  reread.resolve({ ...prompt(1), parts: [textPart("p1", "m1", "1一二三")] })
  await flushPromises()
  expect([textsOf(store), message.mock.calls.length]).toEqual([["1一二三四"], 1])
})

test.for([
  ["lags behind", "1一", {}, "1一二\n"],
  ["has ended", "1一二", { time: { start: 1, end: 2 } }, "1一二"],
  ["is different", "别的", {}, "别的"]
] as const)(
  "deltas without an offset are applied correctly if the stored text %s",
  async ([, stored, more, expected]) => {
    const all = prompts(1)
    const store = createTestStore({ messages: pagesOf(all) })
    await store.sync("s")
    // Shown as "1一" from here on. The stored text is then replaced by each case's variant before
    // the forced sync reads it.
    store.apply(delta(1, "一"))
    all[0] = { ...prompt(1), parts: [textPart("p1", "m1", stored, more)] }
    const forced = store.sync("s", { force: true })
    await Promise.resolve()
    // Without an offset, nobody can tell whether the page already contains this delta, so it isn't
    // added to the fetched text. Instead the shown "1一二\n" is kept if it begins with the fetched
    // text and that part is still open. An ended part wins although it is shorter, since its text
    // was trimmed.
    store.apply(delta(1, "二\n"))
    await forced
    expect(textsOf(store)).toEqual([expected])
  }
)

test("a sent prompt is shown at once as the last message, whatever the clock, and never twice", async () => {
  const store = createTestStore({ messages: pagesOf(prompts(5)) })
  await store.sync("s")
  const parts = [textPart("a", "m0", "问"), textPart("b", "m0", "附件")]
  // Its time 2 lies before those of m3 to m5, yet it must come last. The forced sync returns a
  // page without it, which must not remove it either.
  store.optimistic.add({ sessionID: "s", message: userMessage("m0", 2), parts })
  await store.sync("s", { force: true })
  expect(textsOf(store)?.slice(-2)).toEqual(["5", "问|附件"])

  // The part arrives before its message, and only one of the two parts is confirmed. Removing the
  // prompt afterwards drops the unconfirmed "附件" and leaves what the server has.
  store.apply(event("message.part.updated", { sessionID: "s", part: parts[0]! }))
  store.apply(event("message.updated", { sessionID: "s", info: userMessage("m0", 9) }))
  store.optimistic.remove({ sessionID: "s", messageID: "m0" })
  expect(textsOf(store)?.slice(-2)).toEqual(["5", "问"])
})

test("after missed events, a reverted prompt disappears, and one that is still being sent stays", async () => {
  const store = createTestStore({ messages: pagesOf(prompts(1)) })
  await store.sync("s")
  for (const { info, parts } of [prompt(2), prompt(3)]) store.optimistic.add({ sessionID: "s", message: info, parts })
  // Accepted with no interruption so far. A forced sync keeps it although the page lacks it, since
  // its event may still be on the way.
  store.optimistic.accept({ sessionID: "s", messageID: "m2" })
  await store.sync("s", { force: true })
  expect(textsOf(store)).toEqual(["1", "2", "3"])

  // After an interruption that event may have been lost, so the page decides: m2 is gone. m3 was
  // never accepted and stays.
  await Promise.all(store.reloadStale())
  expect(textsOf(store)).toEqual(["1", "3"])
})

test("a changed message that is older than the loaded pages is not shown without its parts", async () => {
  const store = createTestStore({ messages: pagesOf(prompts(61)) })
  await store.sync("s")
  // The first page holds m2 to m61, so m1 lies before the loaded range. Showing it would put a
  // message without text at the top.
  store.apply(event("message.updated", { sessionID: "s", info: prompt(1).info }))
  expect(textsOf(store)?.[0]).toBe("2")
})

test("a delta only updates the readers of its text, even in a long conversation", async () => {
  const store = createTestStore({ messages: async () => ({ items: prompts(5000), cursor: undefined }) })
  await store.sync("s")
  const { data } = store
  let runs = 0
  const dispose = createRoot((end) => {
    // One reader depends on the message list and the part lists, and the others each on the text
    // of one part. Only the reader of the last text may run again for the deltas.
    createComputed(() => (runs += Number(Boolean(data.message["s"]?.map(({ id }) => data.part[id]?.length)))))
    for (const [part] of Object.values(data.part)) {
      createComputed(() => (runs += Number(Boolean(part && readPartText(data.part_text_accum_delta, part)))))
    }
    return end
  })
  runs = 0
  // "5000" has 4 characters, so the offsets start at 4 and each delta continues the text without a
  // gap.
  for (let index = 0; index < 1000; index++) store.apply(delta(5000, "字", 4 + index))
  expect([runs, textsOf(store)?.at(-1)]).toEqual([1000, `5000${"字".repeat(1000)}`])
  dispose()
})

test("readConversation tracks every change except for deltas", async () => {
  const store = createTestStore({ messages: async () => ({ items: prompts(2), cursor: undefined }) })
  const partCounts: string[] = []
  const dispose = createRoot((end) => {
    createComputed(() => {
      const { messages, parts } = readConversation(store.data, "s")
      partCounts.push(messages.map(({ id }) => parts[id]?.length).join())
    })
    return end
  })
  await store.sync("s")
  store.apply(delta(2, "字", 1))
  store.apply(event("message.part.updated", { sessionID: "s", part: textPart("late", "m1", "迟") }))
  store.apply(event("message.part.removed", { sessionID: "s", messageID: "m1", partID: "late" }))
  store.evict("s")
  // One entry for each run: empty, the loaded page, the added part, the removed part, and the
  // eviction. The delta adds none, and the page causes a single run because it is applied as a
  // batch.
  expect(partCounts).toEqual(["", "1,1", "2,1", "1,1", ""])
  dispose()
})

test("if an event leaves out the content of a large file, its message is loaded once", async () => {
  const file = (url: string) =>
    ({ id: "p1", messageID: "m1", sessionID: "s", type: "file", mime: "image/png", url }) as const
  const whole = file(`data:image/png;base64,${"A".repeat(LONG_DATA_URL_LENGTH)}`)
  const message = vi.fn(async (): Promise<StoredMessage> => ({ info: userMessage("m1", 1), parts: [whole] }))
  const store = createTestStore({ message, messages: pagesOf([]) })
  await store.sync("s")
  store.apply(event("message.updated", { sessionID: "s", info: userMessage("m1", 1) }))
  // The second event has an empty URL too, but the object URL is remembered by part id and put
  // back without another request.
  for (const _ of ["sent", "changed"]) {
    store.apply(event("message.part.updated", { sessionID: "s", part: file("") }))
    await flushPromises()
    expect(store.data.part["m1"]).toEqual([{ ...whole, url: expect.stringMatching(/^blob:/) }])
  }
  expect(message).toHaveBeenCalledTimes(1)
})

test("what an event says about a large picture counts also while its message is loaded", async () => {
  const file = (url: string) =>
    ({ id: "p2", messageID: "m1", sessionID: "s", type: "file", mime: "image/png", url }) as const
  const answer = Promise.withResolvers<StoredMessage>()
  const store = createTestStore({ message: () => answer.promise, messages: pagesOf([]) })
  await store.sync("s")
  store.apply(event("message.updated", { sessionID: "s", info: userMessage("m1", 1) }))
  store.apply(event("message.part.updated", { sessionID: "s", part: file("") }))
  await flushPromises()
  const refused = { "lab/m1": "no pictures" }
  // Arrives while the response is pending. The merge must take `refused` from the event and the
  // URL from the response, which knows nothing of the refusal.
  store.apply(event("message.part.updated", { sessionID: "s", part: { ...file(""), refused } }))
  const whole = file(`data:image/png;base64,${"A".repeat(LONG_DATA_URL_LENGTH)}`)
  answer.resolve({ info: userMessage("m1", 1), parts: [whole] })
  await flushPromises()
  expect(store.data.part["m1"]?.[0]).toMatchObject({ refused, url: expect.stringMatching(/^blob:/) })
})

test("the content of a large file that isn't shown is loaded once it is needed", async () => {
  const file = (url: string) =>
    ({ id: "text1", messageID: "m1", sessionID: "s", type: "file", mime: "text/plain", url }) as const
  const item = (url: string): StoredMessage => ({ info: userMessage("m1", 1), parts: [file(url)] })
  const message = vi.fn(async () => item(`data:text/plain;base64,${"A".repeat(LONG_DATA_URL_LENGTH)}`))
  const store = createTestStore({ message, messages: pagesOf([item("")]) })
  await store.sync("s")
  // Unlike an image, a text file shows only its name, so its empty URL triggers no request.
  expect(store.data.part["m1"]).toEqual([file("")])
  expect(message).not.toHaveBeenCalled()
  for (const _ of ["opened", "sent again"]) {
    expect(await store.history.partsWithFiles("s", "m1")).toEqual([file(expect.stringMatching(/^blob:/))])
  }
  // The page again has an empty URL for this file, and the object URL must survive the merge.
  await store.sync("s", { force: true })
  expect(store.data.part["m1"]).toEqual([file(expect.stringMatching(/^blob:/))])
  expect(message).toHaveBeenCalledExactlyOnceWith("s", "m1", { withFiles: true })
})
