// The binary event stream of AWS: frames with length, headers and checksums.

import { errorText, eventError } from "#server/llm/error.ts"
import type { Framer } from "#server/llm/transport/http.ts"

const protocolName = "Bedrock Converse"
/**
 * Each frame begins with its total length as a big-endian number, and that length includes these
 * four bytes.
 */
const lengthBytes = 4

/** Emits each event as an object with one member, named after the frame's event type. */
export async function eventStream(onFrame: (event: object) => void): Promise<Framer> {
  const { EventStreamCodec } = await import("@smithy/eventstream-codec")
  const codec = new EventStreamCodec(textOf, Buffer.from)
  /** The beginning of an incomplete frame. */
  let incompleteFrame: Uint8Array = new Uint8Array()

  const decode = (frame: Uint8Array) => {
    try {
      return codec.decode(frame)
    } catch (error) {
      throw eventError(protocolName, `Failed to decode ${protocolName} event-stream frame: ${errorText(error)}`)
    }
  }

  const takeFrame = (frame: Uint8Array) => {
    const { headers, body } = decode(frame)
    const kind = headers[":message-type"]?.value
    // Exceptions are emitted like events, under their own type. A `messageStop` event with the
    // body `{"stopReason":"end_turn"}` becomes `{ messageStop: { stopReason: "end_turn" } }`;
    // other kinds of message, and frames without a body, are skipped.
    const type = kind === "event" || kind === "exception" ? headers[`:${kind}-type`]?.value : undefined
    if (typeof type === "string" && body.length > 0) onFrame({ [type]: payloadOf(body) })
  }

  const push = (chunk: Uint8Array) => {
    // A chunk can end anywhere, even within the length, so the rest of the last one goes in front.
    const bytes = Buffer.concat([incompleteFrame, chunk])
    let start = 0
    while (start + lengthBytes <= bytes.length) {
      const end = start + bytes.readUInt32BE(start)
      // With 10 bytes left of a frame of 30, the loop stops and keeps the 10 for the next push.
      if (end > bytes.length) break
      takeFrame(bytes.subarray(start, end))
      start = end
    }
    incompleteFrame = bytes.subarray(start)
    // No frame marks the end of the stream here, so reading goes on until the response ends.
    return true
  }
  return { push }
}

const textOf = (bytes: Uint8Array | string) => Buffer.from(bytes as Uint8Array).toString()

function payloadOf(body: Uint8Array): object {
  // The destructuring belongs inside the `try`: a body of `null` parses, but fails there and gives
  // the same error.
  try {
    // "p" is padding.
    const { p: _, ...payload } = JSON.parse(textOf(body))
    return payload
  } catch {
    throw eventError(protocolName, `Failed to parse ${protocolName} event-stream payload`)
  }
}
