import { mkdtempSync, realpathSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { vi } from "vitest"
import { LONG_DATA_URL_LENGTH } from "#common/limits.ts"
import { Event } from "#common/records/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"
import { call, listenWith, open } from "#test/listener.ts"

const directory = realpathSync(mkdtempSync(join(tmpdir(), "论文 ")))
const inFolder = `?${new URLSearchParams({ directory })}`

/** Reads a stream until it ends. `items` grows meanwhile. */
const follow = (url: string) =>
  Effect.promise(async () => {
    const items: any[] = []
    const answer = await open(url, { headers: { "accept-encoding": "gzip" } })
    let rest = ""
    answer.setEncoding("utf8").on("data", (text: string) => {
      const frames = (rest + text).split("\n\n")
      rest = frames.pop()!
      items.push(...frames.map((frame) => JSON.parse(frame.replace(/^data: /, ""))))
    })
    return { answer, items }
  })

const until = (condition: () => boolean) =>
  Effect.whileLoop({ while: () => !condition(), body: () => Effect.sleep(2), step: () => {} })

it.live("sends a folder's events until it is closed, and sends global subscribers all events", () =>
  Effect.gen(function* () {
    const { url } = yield* listenWith()
    const ofFolder = yield* follow(`${url}/event${inFolder}`)
    const all = yield* follow(`${url}/global/event`)
    assert.strictEqual(ofFolder.answer.headers["content-type"], "text/event-stream")
    assert.isUndefined(ofFolder.answer.headers["content-encoding"])

    const payload = (id: string) => ({ id, type: "todo.updated", properties: { text: "苍鹭\n\n" } })
    const syncEvent = { id: "evt_2", type: "session.created.1", seq: 0, aggregateID: "ses_1", data: {} }
    const emitted = [
      { directory, project: "p", payload: payload("evt_1") },
      { directory: "/elsewhere", payload: payload("evt_2") },
      { directory, payload: { type: "sync" as const, syncEvent } },
      { payload: payload("evt_3") },
      { directory, workspace: "wrk_1", payload: payload("evt_5") },
      { directory, payload: payload("evt_4") }
    ]
    for (const event of emitted) GlobalBus.emit(event)
    yield* call(`${url}/instance/dispose${inFolder}`, { method: "POST" })

    yield* until(() => ofFolder.answer.complete)
    const [connected, one, two, last, ...others] = ofFolder.items
    assert.strictEqual(connected.type, Event.ServerConnected.type)
    assert.deepStrictEqual([one, two], [payload("evt_1"), payload("evt_4")])
    assert.deepStrictEqual([last.type, others], [Event.InstanceDisposed.type, []])

    yield* until(() => all.items.length === 8)
    assert.deepStrictEqual(all.items.slice(1, 7), emitted)
    assert.deepStrictEqual(all.items[7].payload, last)
  })
)

it.live("omits the large fields for a subscriber that asks for brief events", () =>
  Effect.gen(function* () {
    const { url } = yield* listenWith()
    const brief = yield* follow(`${url}/global/event?brief=true`)
    const bytes = `data:application/pdf;base64,${"A".repeat(LONG_DATA_URL_LENGTH)}`
    const partUpdated = (part: object) => ({
      payload: { id: "evt_1", type: Event.PartUpdated.type, properties: { sessionID: "ses_1", part } }
    })
    const scan = { type: "file", mime: "application/pdf", filename: "扫描.pdf", url: bytes }
    const mentioned = { ...scan, source: { type: "file", path: process.execPath } }
    const read = (file: object) => ({ type: "tool", state: { status: "completed", attachments: [file] } })
    const others = [{ ...scan, url: "data:text/plain,a" }, { ...mentioned, mime: "text/plain" }, { type: "text" }]
    GlobalBus.emit({
      payload: { type: "sync", syncEvent: { id: "e", type: "t.1", seq: 0, aggregateID: "s", data: {} } }
    })
    for (const part of [scan, mentioned, read(scan), ...others]) GlobalBus.emit(partUpdated(part))

    yield* until(() => brief.items.length === 7)
    const unread = { ...scan, url: "" }
    const expected = [unread, { ...mentioned, url: "" }, read(unread), ...others]
    assert.deepStrictEqual(brief.items.slice(1), expected.map(partUpdated))
  })
)

it.live("disconnects a client that has stopped reading, but not one that is slow", () =>
  Effect.gen(function* () {
    yield* Effect.acquireRelease(
      Effect.sync(() => vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] })),
      () => Effect.sync(() => vi.useRealTimers())
    )
    const heartbeat = () => vi.advanceTimersByTime(10_000)
    const { url } = yield* listenWith()
    const [stalled, reading] = yield* Effect.promise(() =>
      Promise.all([open(`${url}/global/event`), open(`${url}/global/event`)])
    )
    let readBytes = 0
    reading.on("data", ({ length }) => (readBytes += length))
    stalled.on("error", () => {})

    const size = 80 * 1024 * 1024
    GlobalBus.emit({ payload: { id: "evt_1", type: "test", properties: "x".repeat(size) } })
    // All of these heartbeats happen while that one event is read.
    for (const share of [0.2, 0.4, 0.6]) {
      yield* until(() => readBytes > size * share)
      heartbeat()
    }
    yield* until(() => readBytes > size)
    assert.isFalse(reading.closed)

    stalled.resume()
    yield* until(() => stalled.closed)
    assert.isFalse(stalled.complete)
  })
)
