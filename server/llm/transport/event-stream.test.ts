import { EventStreamCodec, type MessageHeaders } from "@smithy/eventstream-codec"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { eventStream } from "#server/llm/transport/event-stream.ts"
import { Fetch } from "#server/llm/transport/transport.ts"

const codec = new EventStreamCodec(String, Buffer.from)
const frame = (names: Record<string, string>, payload: string) => {
  const headers = Object.entries(names).map(([name, value]) => [name, { type: "string", value }] as const)
  return codec.encode({ headers: Object.fromEntries(headers) as MessageHeaders, body: Buffer.from(payload) })
}

it.effect("passes over frames that say nothing, and refuses damaged ones", () =>
  Effect.gen(function* () {
    const damaged = frame({ ":event-type": "messageStop" }, '{"stopReason":"end_turn"}')
    damaged[40]! ^= 1
    const frames = [
      frame({ ":event-type": "ping" }, ""),
      frame({ ":error-code": "500" }, "{}"),
      frame({ ":exception-type": "throttlingException" }, '{"message":"慢一点"}'),
      damaged
    ]
    const events: Array<unknown> = []
    const call = { url: "http://model.test", headers: {}, body: "" }
    const answer = async () => new Response(Buffer.concat(frames))
    const incoming = yield* eventStream(call, (event) => events.push(event)).pipe(Effect.provideService(Fetch, answer))
    const error = yield* Effect.flip(Effect.tryPromise({ try: incoming.read, catch: String }))
    assert.match(error, /checksum/)
    assert.deepStrictEqual(events, [{ type: "throttlingException", message: "慢一点" }])
  }).pipe(Effect.scoped)
)
