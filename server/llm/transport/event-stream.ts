// The frames of AWS: binary, each with its length, headers and checksums.

import { type EventStreamCodec } from "@smithy/eventstream-codec"
import { Effect } from "effect"
import { type Framing, http } from "#server/llm/transport/http.ts"
import { type Transport } from "#server/llm/transport/transport.ts"

/** An event's `type` is the name in its frame's headers. */
export const eventStream: Transport = Effect.fnUntraced(function* (call, onEvent) {
  const { EventStreamCodec } = yield* Effect.promise(() => import("@smithy/eventstream-codec"))
  return yield* http(framesOf(new EventStreamCodec(textOf, Buffer.from)))(call, onEvent)
})

const textOf = (bytes: Uint8Array | string) => Buffer.from(bytes as Uint8Array).toString()
const lengthBytes = 4

const framesOf =
  (codec: EventStreamCodec): Framing =>
  (onEvent) => {
    /** The beginning of a frame whose end has not arrived. */
    let begun: Uint8Array = new Uint8Array()

    const takeFrame = (frame: Uint8Array) => {
      const { headers, body } = codec.decode(frame)
      const name = (headers[":event-type"] ?? headers[":exception-type"])?.value
      if (name !== undefined && body.length > 0) onEvent({ ...JSON.parse(textOf(body)), type: name })
    }

    const push = (arrived: Uint8Array) => {
      const bytes = Buffer.concat([begun, arrived])
      let start = 0
      while (start + lengthBytes <= bytes.length) {
        const end = start + bytes.readUInt32BE(start)
        if (end > bytes.length) break
        takeFrame(bytes.subarray(start, end))
        start = end
      }
      begun = bytes.subarray(start)
      return true
    }
    return { push }
  }
