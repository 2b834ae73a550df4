/*
 * Publishes session events into an in-memory database and checks what the store, the input queue
 * and the history read back from it. The projectors registered in `storage` turn each event into
 * rows, so a test covers the path from event to message. `conversation` creates one session and
 * returns `say`, which gives the events evenly spaced times; the expected times follow from
 * counting the calls. Every test inserts the same project and session, so each provides `storage`
 * for itself and needs a database of its own.
 */
import { assert, describe, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { Event, type EventData, type EventDefinition } from "#common/records/event.ts"
import { EmptyTokens, type Session } from "#common/records/session.ts"
import { SessionEvent } from "#common/records/v2/event.ts"
import type { AssistantMessage, SessionMessage } from "#common/records/v2/message.ts"
import { registerProjectors } from "#server/history/projector.ts"
import { SessionHistory } from "#server/history/v2/history.ts"
import { SessionInput } from "#server/history/v2/input.ts"
import { SessionStore } from "#server/history/v2/store.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const tested = LayerNode.group([SessionStore.node, EventV2Bridge.node, Database.node])
/**
 * `provideMerge` hands the same services to the registration and to the test, so the projectors
 * see the events that the test publishes. The replacement for `Database.node` keeps the data in
 * memory.
 */
const storage = Layer.effectDiscard(registerProjectors).pipe(
  Layer.provideMerge(LayerNode.compile(tested, [[Database.node, Database.at(":memory:")]]))
)

const sessionID = "ses_1"
const model = { id: "m", providerID: "p" }
/**
 * All five numbers differ, so a count that is added to the wrong column shows up in the
 * comparison.
 */
const tokens = { input: 3, output: 2, reasoning: 1, cache: { read: 5, write: 4 } }

/**
 * The given fields come last and override the defaults, which lets a test add sessions with other
 * ids, times or paths.
 */
const record = (fields: Partial<Session> = {}): Session => ({
  id: sessionID,
  slug: "s",
  projectID: "p",
  directory: "/论文",
  title: "t",
  version: "1",
  time: { created: 1, updated: 1 },
  ...fields
})

/** The events of the conversation happen at the times 10, 20, 30 and so on. */
const conversation = Effect.gen(function* () {
  const { db } = yield* Database
  const events = yield* EventV2Bridge
  // The session names the project "p", so the project's row goes in first.
  yield* db`INSERT INTO project (id, worktree, sandboxes, time_created, time_updated) VALUES ('p', '/', '[]', 1, 1)`
  // Published directly and not through `say`, so it leaves the clock at 0 and the first `say`
  // happens at 10. It does take a sequence number, the one before the first `say`.
  yield* events.publish(Event.SessionCreated, { sessionID, info: record() })
  let now = 0
  // The time advances when `say` is called, not when its effect runs. Calls therefore have to be
  // made in the order in which their events should happen.
  const say = <Definition extends EventDefinition>(
    definition: Definition,
    data: Omit<EventData<Definition>, "sessionID" | "timestamp">
  ) => events.publish(definition, { sessionID, timestamp: (now += 10), ...data } as EventData<Definition>)
  const store = yield* SessionStore
  // The cast isn't checked, and an unknown id gives undefined in spite of the type.
  const answer = (id: string) => Effect.map(store.message(id), (found) => found?.message as AssistantMessage)
  return { db, events, say, store, answer }
})

const step = { assistantMessageID: "msg_a", agent: "build", model }
const call = { assistantMessageID: "msg_a", callID: "c" }
const provider = { executed: false }

describe("an answer", () => {
  it.effect("is built from its events, and ignores those that come after a call's end", () =>
    Effect.gen(function* () {
      const { say, answer, store } = yield* conversation
      // The ten events happen at 10 to 100: the step starts at 10, the reasoning lasts from 20 to
      // 30, the call's input starts at 40, it runs at 60 and succeeds at 70, and the step ends at
      // 100.
      yield* say(SessionEvent.StepStarted, { ...step, snapshot: "s1" })
      yield* say(SessionEvent.ReasoningStarted, { ...step, reasoningID: "r", providerMetadata: { a: { x: 1 } } })
      yield* say(SessionEvent.ReasoningEnded, { ...step, reasoningID: "r", text: "想" })
      yield* say(SessionEvent.ToolInputStarted, { ...call, name: "read" })
      yield* say(SessionEvent.ToolInputEnded, { ...call, text: "{}" })
      yield* say(SessionEvent.ToolCalled, {
        ...call,
        tool: "read",
        input: { path: "a" },
        provider: { executed: true, metadata: { a: { y: 1 } } }
      })
      const output = { structured: { lines: 1 }, content: [{ type: "text", text: "正文" }] } as const
      // This `executed: false` must not replace the true that came with the call. Only the
      // metadata of the result is kept, as `resultMetadata` beside that of the call.
      const result = { ...output, provider: { executed: false, metadata: { a: { z: 1 } } } }
      yield* say(SessionEvent.ToolSuccess, { ...call, ...result })
      // The call ended at 70. This second success at 80 and the failure at 90 must change neither
      // its output nor its end.
      yield* say(SessionEvent.ToolSuccess, { ...call, ...result, structured: { late: true } })
      yield* say(SessionEvent.ToolFailed, { ...call, error: { type: "unknown", message: "late" }, provider })
      yield* say(SessionEvent.StepEnded, { ...step, finish: "stop", cost: 0.5, tokens, files: ["a.md"] })
      // The comparison is strict, so a field that is added to the stored answer by mistake fails
      // the test as well.
      assert.deepStrictEqual(yield* answer("msg_a"), {
        id: "msg_a",
        type: "assistant",
        agent: "build",
        model,
        time: { created: 10, completed: 100 },
        content: [
          {
            type: "reasoning",
            id: "r",
            text: "想",
            providerMetadata: { a: { x: 1 } },
            time: { created: 20, completed: 30 }
          },
          {
            type: "tool",
            id: "c",
            name: "read",
            time: { created: 40, ran: 60, completed: 70 },
            provider: { executed: true, metadata: { a: { y: 1 } }, resultMetadata: { a: { z: 1 } } },
            state: { status: "completed", input: { path: "a" }, ...output, outputPaths: [] }
          }
        ],
        snapshot: { start: "s1", files: ["a.md"] },
        finish: "stop",
        cost: 0.5,
        tokens
      })
      const session = yield* store.get(sessionID)
      assert.deepInclude(session, { cost: 0.5, tokens, location: { directory: "/论文" } })
      // The step adds its cost and tokens to the session, but the session's time stays at 1,
      // because only prompts and not answers count as use here.
      assert.strictEqual(session?.time.updated, 1)
    }).pipe(Effect.provide(storage))
  )

  it.effect("that was cut off is ended by the next step, and a call can fail before it runs", () =>
    Effect.gen(function* () {
      const { say, answer } = yield* conversation
      yield* say(SessionEvent.StepStarted, step)
      yield* say(SessionEvent.ToolInputStarted, { ...call, name: "read" })
      const error = { type: "unknown", message: "no" }
      // No `ToolCalled` came before, so the call has no input yet and the expected error state has
      // empty values.
      yield* say(SessionEvent.ToolFailed, { ...call, error, provider })
      // The first answer never got a `StepEnded`. This step is the fourth event, so it ends that
      // answer at 40.
      yield* say(SessionEvent.StepStarted, { ...step, assistantMessageID: "msg_b" })
      // No answer has this id, as after a revert. The event has to pass without an error and
      // without creating a message.
      yield* say(SessionEvent.TextStarted, { assistantMessageID: "msg_gone", textID: "t" })
      const { time, content } = yield* answer("msg_a")
      assert.strictEqual(time.completed, 40)
      const state = { status: "error", error, input: {}, structured: {}, content: [] } as const
      // The call had already failed at 30, so ending the answer at 40 leaves its own error and
      // doesn't mark the call as interrupted.
      assert.deepInclude(content[0], { state })
    }).pipe(Effect.provide(storage))
  )
})

it.effect("a prompt waits until it is promoted, and keeps its attachments", () =>
  Effect.gen(function* () {
    const { db, say, store } = yield* conversation
    // Four characters repeated 50,000 times make 200,000. A file of this size has to come back
    // whole, both from the waiting input and from the finished message.
    const scan = { uri: `data:application/pdf;base64,${"JVBE".repeat(50_000)}`, mime: "application/pdf" }
    const prompt = { text: "看", files: [{ uri: "file:///图.png", mime: "image/png" }, scan] }
    yield* say(SessionEvent.InputAdmitted, { inputID: "msg_0", prompt, delivery: "queue" })
    assert.deepStrictEqual((yield* SessionInput.find(db, "msg_0"))?.prompt, prompt)
    // The message has the id of the input, which is how the projector finds the input to promote.
    yield* say(SessionEvent.Prompted, { messageID: "msg_0", prompt })
    yield* say(SessionEvent.InputAdmitted, { inputID: "msg_1", prompt, delivery: "queue" })
    yield* say(SessionEvent.InputAdmitted, { inputID: "msg_2", prompt: { text: "再" }, delivery: "steer" })
    yield* say(SessionEvent.Prompted, { messageID: "msg_1", prompt })
    const waiting = yield* SessionInput.pending(db, sessionID)
    // Creating the session took number 0, and the four events up to the admission of msg_2 took 1
    // to 4. The other two inputs are promoted, so they no longer wait.
    assert.deepStrictEqual(
      waiting.map(({ id, delivery, admittedSeq }) => [id, delivery, admittedSeq]),
      [["msg_2", "steer", 4]]
    )
    // The message gets the time of its promotion, the fifth event, and not the 30 at which the
    // input was admitted.
    assert.deepStrictEqual((yield* store.message("msg_1"))?.message, {
      id: "msg_1",
      type: "user",
      ...prompt,
      time: { created: 50 }
    })
  }).pipe(Effect.provide(storage))
)

// The ids are chosen to equal the sequence numbers, since creating the session took 0. A baseline
// can therefore be compared with the ids directly.
it.effect("the model gets everything since the last summary, and the context changes since the baseline", () =>
  Effect.gen(function* () {
    const { db, say, store } = yield* conversation
    const prompted = (messageID: string) => say(SessionEvent.Prompted, { messageID, prompt: { text: "" } })
    const updated = (messageID: string) => say(SessionEvent.ContextUpdated, { messageID, text: "" })
    const ids = (messages: readonly SessionMessage[]) => messages.map(({ id }) => id).join(" ")
    yield* prompted("1")
    yield* updated("2")
    yield* prompted("3")
    yield* updated("4")
    assert.strictEqual(ids(yield* store.context(sessionID)), "1 2 3 4")
    // The summary is a message too, and the context starts with it from now on.
    yield* say(SessionEvent.CompactionEnded, { messageID: "5", reason: "auto", text: "", recent: "" })
    yield* prompted("6")
    assert.strictEqual(ids(yield* SessionHistory.loadForRunner(db, sessionID)), "5 6")
    // With 2 as the baseline, update 4 is newer and comes back before the summary. Update 2 isn't
    // newer than itself, and prompt 3 is covered by the summary.
    assert.strictEqual(ids(yield* SessionHistory.loadForRunner(db, sessionID, 2)), "4 5 6")
    yield* db`INSERT INTO session_context_epoch VALUES (${sessionID}, '', '{}', 4)`
    // A baseline of 4 leaves update 4 out as well.
    assert.strictEqual(ids(yield* store.context(sessionID)), "5 6")

    // Deletes the messages with a higher number than 3, so the summary goes too and the older
    // messages count again.
    yield* say(SessionEvent.RevertCommitted, { messageID: "3" })
    assert.strictEqual(ids(yield* store.context(sessionID)), "1 2 3")
  }).pipe(Effect.provide(storage))
)

/**
 * Gives the numbers from 0 up to, but without, `count`: 3 gives 0, 1, 2.
 */
const upTo = (count: number) => Array.from({ length: count }, (_, index) => index)

it.effect("pages contain every message once, in both orders and directions", () =>
  Effect.gen(function* () {
    const { db, say, store } = yield* conversation
    yield* Effect.forEach(upTo(5), (index) =>
      say(SessionEvent.Prompted, { messageID: `m${index}`, prompt: { text: "" } })
    )
    for (const order of ["asc", "desc"] as const) {
      const read = (id: string | undefined, direction: "next" | "previous", limit: number) =>
        Effect.map(store.messages({ sessionID, order, limit, ...(id && { cursor: { id, direction } }) }), (page) =>
          page.map((message) => message.id)
        )
      const found: string[] = []
      // With one message on a page, `page[0]` is also its last, so it serves as the next cursor.
      // The empty page after the last message ends the loop.
      for (let page = yield* read(undefined, "next", 1); page.length > 0; page = yield* read(page[0], "next", 1)) {
        found.push(...page)
      }
      assert.deepStrictEqual(found, order === "asc" ? ["m0", "m1", "m2", "m3", "m4"] : ["m4", "m3", "m2", "m1", "m0"])
      // Going back two from the fourth must give the second and third in the requested order. For
      // "desc" the cursor is m1 and the page is m3, m2.
      assert.deepStrictEqual(yield* read(found[3], "previous", 2), found.slice(1, 3))
      // A cursor that isn't in this session must give an empty page, not the first one.
      assert.deepStrictEqual(yield* read("elsewhere", "next", 2), [])
    }
    // Still valid JSON, but without the fields that a message needs, so decoding fails and not
    // parsing.
    yield* db`UPDATE session_message SET data = '{}' WHERE id = 'm2'`
    const failure = yield* Effect.flip(store.messages({ sessionID }))
    assert.deepInclude(failure, { _tag: "Session.MessageDecodeError", messageID: "m2" })
    // The context skips the damaged message and returns the other four, where `messages` fails.
    assert.lengthOf(yield* store.context(sessionID), 4)
    assert.strictEqual((yield* Effect.flip(store.messages({ sessionID: "none" })))._tag, "Session.NotFoundError")
  }).pipe(Effect.provide(storage))
)

it.effect("a prompt moves its session before one that was used while the clock ran ahead", () =>
  Effect.gen(function* () {
    const { db, events, say } = yield* conversation
    // The prompt happens at 10, far below 8,000,000. Taking that time as it is would leave its
    // session behind this one.
    const info = record({ id: "ses_ahead", time: { created: 1, updated: 8_000_000 } })
    yield* events.publish(Event.SessionCreated, { sessionID: info.id, info })
    yield* say(SessionEvent.Prompted, { messageID: "msg_1", prompt: { text: "在吗" } })
    assert.deepStrictEqual(yield* db`SELECT id FROM session ORDER BY time_updated DESC LIMIT 1`, [{ id: sessionID }])
  }).pipe(Effect.provide(storage))
)

it.effect("a list of sessions continues after its cursor, also among sessions with the same time", () =>
  Effect.gen(function* () {
    const { events, store } = yield* conversation
    yield* Effect.forEach(upTo(4), (index) => {
      // The sessions share the creation time 1, so only their ids set the order. The paths "aXb"
      // and "a_b/c" differ where "_" would match any character as a LIKE wildcard.
      const info = record({ id: `ses_x${index}`, title: `第${index}章`, path: index > 1 ? "a_b/c" : "aXb" })
      return events.publish(Event.SessionCreated, { sessionID: info.id, info: { ...info, tokens: EmptyTokens } })
    })
    const all = yield* store.list({})
    assert.deepStrictEqual(
      all.map(({ id }) => id),
      ["ses_x3", "ses_x2", "ses_x1", "ses_x0", "ses_1"]
    )
    const read = (id: string, direction: "next" | "previous", order: "asc" | "desc") =>
      Effect.map(store.list({ anchor: { id, time: 1, direction }, order, limit: 2 }), (page) =>
        page.map((session) => session.id)
      )
    // The limit stops the page before ses_1, which also lies beyond the cursor.
    assert.deepStrictEqual(yield* read("ses_x2", "next", "desc"), ["ses_x1", "ses_x0"])
    // The two nearest before ses_x2 are x1 and x0, turned round to ascending. Taking rows from the
    // start of the list would wrongly give ses_1 first.
    assert.deepStrictEqual(yield* read("ses_x2", "previous", "asc"), ["ses_x0", "ses_x1"])
    // Only x2 and x3 lie in this folder; four would mean that "_" worked as a wildcard.
    assert.lengthOf(yield* store.list({ project: "p", subpath: "a_b" }), 2)
    assert.lengthOf(yield* store.list({ search: "第3" }), 1)
    // As a wildcard, "_" would match all four titles.
    assert.lengthOf(yield* store.list({ search: "第_章" }), 0)
  }).pipe(Effect.provide(storage))
)
