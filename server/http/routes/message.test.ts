/*
 * Calls the message routes over HTTP on a listening server, with the prompt and message services
 * mocked, and checks when a response may be sent and what becomes of a turn when one side goes
 * away. The first four tests take their mock from `turns`: a request starts a turn, the turn waits
 * at a latch, and the test looks at the response before or after it opens that latch. The last two
 * replace a single method, one to let a prompt fail and one to serve two pages of messages. The
 * session lookup is shared, and places the session in one temporary folder.
 */
import { mkdtempSync, realpathSync } from "node:fs"
import { request } from "node:http"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Fiber, Latch, Layer } from "effect"
import type { StoredMessage } from "#common/records/message.ts"
import { encodeCursor } from "#server/history/cursor.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { ModelNotFoundError } from "#server/provider/error.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { SessionPrompt } from "#server/session/prompt.ts"
import { call, listenWith, sessionIn, sessionsWith } from "#test/listener.ts"

/**
 * The path is resolved because a temporary directory can be a symbolic link, and the first test
 * compares it exactly with the folder that a turn reports. The space and the non-ASCII characters
 * make the tests cover such folder names too.
 */
const directory = realpathSync(mkdtempSync(join(tmpdir(), "论文 ")))
const sessions = sessionsWith(sessionIn(directory))
const body = { parts: [{ type: "text", text: "写一段" }] }

const question = { info: { id: "msg_1", role: "user" }, parts: [] } as unknown as StoredMessage
const answer = { info: { id: "msg_2", role: "assistant" }, parts: [] } as unknown as StoredMessage

/** Turns that end when the test allows it. `folders` records the folder of each turn. */
function turns(store = Effect.succeed(question)) {
  // Once opened, a latch stays open, so turns that start later pass it without waiting.
  const gate = Latch.makeUnsafe()
  const begun = Latch.makeUnsafe()
  const folders: string[] = []
  const loop = Effect.fnUntraced(function* () {
    begun.openUnsafe()
    yield* gate.await
    // Recorded after the gate, so the length of `folders` counts the turns that got past it, not
    // those that merely began.
    folders.push((yield* currentInstance).directory)
    return answer
  })
  // `prompt` and `loop` are the same effect, so a turn is recorded alike whether it was started by
  // the waiting route or by the asynchronous one.
  const layer = Layer.mock(SessionPrompt, { prompt: loop, createUserMessage: () => store, loop })
  return { gate, begun, folders, services: Layer.mergeAll(sessions, layer) }
}

const until = (condition: () => boolean) =>
  Effect.whileLoop({ while: () => !condition(), body: () => Effect.sleep(2), step: () => {} })

it.live("responds to a prompt after its turn, and to an asynchronous prompt at once", () =>
  Effect.gen(function* () {
    const { gate, folders, services } = turns()
    const { url } = yield* listenWith(services)
    // The gate is still closed here. A response with an empty `folders` therefore shows that the
    // route didn't wait for the turn.
    const accepted = yield* call(`${url}/session/ses_1/prompt_async`, { method: "POST", body })
    assert.deepStrictEqual([accepted.status, accepted.body, folders], [204, "", []])

    gate.openUnsafe()
    const answered = yield* call(`${url}/session/ses_1/message?directory=/elsewhere`, { method: "POST", body })
    assert.deepStrictEqual([answered.status, answered.body], [200, answer])
    // The turn runs in the session's folder, whatever the request says.
    assert.deepStrictEqual(folders, [directory, directory])
  })
)

it.live("accepts a prompt only once it is stored", () =>
  Effect.gen(function* () {
    const stored = Latch.makeUnsafe()
    const { url } = yield* listenWith(turns(Effect.as(stored.await, question)).services)
    const accepted = yield* Effect.forkChild(call(`${url}/session/ses_1/prompt_async`, { method: "POST", body }))
    // Gives the request time to reach the handler. Polling a fiber gives undefined as long as it
    // is running.
    yield* Effect.sleep(50)
    assert.isUndefined(accepted.pollUnsafe())
    stored.openUnsafe()
    assert.strictEqual((yield* Fiber.join(accepted)).status, 204)
  })
)

it.live("continues a turn if the client disconnects", () =>
  Effect.gen(function* () {
    const { gate, begun, folders, services } = turns()
    const { url } = yield* listenWith(services)
    const headers = { "content-type": "application/json" }
    // Destroying the request emits an error, which would end the process without a listener.
    const dropped = request(`${url}/session/ses_1/message`, { method: "POST", headers }).on("error", () => {})
    dropped.end(JSON.stringify(body), () => dropped.destroy())
    yield* begun.await
    // Leaves the server time to notice the disconnect while the turn is still held, since a turn
    // that had already ended would prove nothing.
    yield* Effect.sleep(20)
    gate.openUnsafe()
    yield* until(() => folders.length === 1)
  })
)

it.live("ends waiting requests when the server stops", () =>
  Effect.gen(function* () {
    const { begun, services } = turns()
    const { url, stop } = yield* listenWith(services)
    // The gate is never opened, so only the stop can end this request.
    const waiting = yield* Effect.forkChild(call(`${url}/session/ses_1/message`, { method: "POST", body }))
    yield* begun.await
    yield* stop()
    assert.strictEqual((yield* Fiber.join(waiting)).status, 503)
  })
)

it.live("returns a named error if a prompt can't be processed", () =>
  Effect.gen(function* () {
    const data = { providerID: "lab", modelID: "m2", suggestions: ["m1"] }
    const prompts = Layer.mock(SessionPrompt, { prompt: () => Effect.fail(new ModelNotFoundError(data)) })
    const { url } = yield* listenWith(Layer.mergeAll(sessions, prompts))
    const { status, body: refusal } = yield* call(`${url}/session/ses_1/message`, { method: "POST", body })
    const message = "Model not found: lab/m2. Did you mean: m1?"
    assert.deepStrictEqual([status, refusal], [400, { name: "ProviderModelNotFoundError", data: { message, ...data } }])
  })
)

it.live("links to the next older page of a conversation", () =>
  Effect.gen(function* () {
    const cursor = encodeCursor({ id: "msg_2", time: 1 })
    const page: MessageV2["Service"]["page"] = ({ before }) =>
      Effect.succeed(before === undefined ? { items: [answer], more: true, cursor } : { items: [], more: false })
    const { url } = yield* listenWith(Layer.mergeAll(sessions, Layer.mock(MessageV2, { page })))
    const first = yield* call(`${url}/session/ses_1/message?limit=2&directory=%2F%E8%AE%BA%E6%96%87`)
    assert.strictEqual(first.headers["x-next-cursor"], cursor)
    assert.strictEqual(first.headers["access-control-expose-headers"], "Link, X-Next-Cursor")

    // The link must keep the other parameters of the request: the limit and the decoded folder
    // return beside the new `before`.
    const next = new URL(/^<(.*)>; rel="next"$/.exec(first.headers["link"] as string)![1]!)
    assert.deepStrictEqual(Object.fromEntries(next.searchParams), { limit: "2", directory: "/论文", before: cursor })
    const last = yield* call(next.href)
    assert.deepStrictEqual([last.body, last.headers["link"]], [[], undefined])
  })
)
