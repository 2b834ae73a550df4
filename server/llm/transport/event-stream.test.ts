/*
 * Builds real frames with the AWS codec and pushes them through `eventStream`, collecting what it
 * emits. One chunk holds frames to skip, an exception and a damaged frame, so it also shows that
 * events ahead of the damage still get out.
 */
import { EventStreamCodec, type MessageHeaders } from "@smithy/eventstream-codec"
import { assert, it } from "vitest"
import { eventStream } from "#server/llm/transport/event-stream.ts"

const codec = new EventStreamCodec(String, Buffer.from)
function frame(names: Record<string, string>, payload: string) {
  const headers = Object.entries(names).map(([name, value]) => [name, { type: "string", value }] as const)
  return codec.encode({ headers: Object.fromEntries(headers) as MessageHeaders, body: Buffer.from(payload) })
}

const event = (type: string, payload: string) => frame({ ":message-type": "event", ":event-type": type }, payload)

it("skips frames without an event, and refuses damaged ones", async () => {
  const damaged = event("messageStop", '{"stopReason":"end_turn"}')
  // Flips one bit behind the 12-byte prelude. The frame's length stays right, so the frame is cut
  // out correctly and only the checksum of the message fails.
  damaged[40]! ^= 1
  const frames = [
    event("ping", ""),
    frame({ ":message-type": "error", ":event-type": "messageStop" }, "{}"),
    frame({ ":message-type": "exception", ":exception-type": "throttlingException" }, '{"message":"慢一点","p":"a"}'),
    damaged
  ]
  const events: unknown[] = []
  const { push } = await eventStream((event) => events.push(event))
  assert.throws(() => push(Buffer.concat(frames)), /^Failed to decode Bedrock Converse event-stream frame: .*checksum/)
  assert.throws(() => push(event("metadata", "{")), "Failed to parse Bedrock Converse event-stream payload")
  // Only the exception has both a usable type and a body. Its `p` member is gone.
  assert.deepStrictEqual(events, [{ throttlingException: { message: "慢一点" } }])
})
