// Sends the request over HTTP, and reads the answer from the response's body.

import { Effect } from "effect"
import type { Frame, Transport } from "#server/llm/transport/transport.ts"

/** Splits the incoming bytes into frames. */
export type Framing = (onFrame: (frame: Frame) => void) => Framer | Promise<Framer>

export interface Framer {
  /** Returns false once the stream is over, even if more bytes arrive. */
  readonly push: (bytes: Uint8Array) => boolean
  /** Called when the response has ended. */
  readonly end?: () => void
}

/** How long the server may take to end the response after the answer, before it is aborted. Runs in the background. */
const closeTimeoutMs = 250

export const httpJson = (framing: Framing): Transport => ({
  id: "http-json",
  frames: Effect.fnUntraced(function* (call, { http }, onFrame) {
    const controller = new AbortController()
    let isReleased = false
    yield* Effect.addFinalizer(() => Effect.sync(() => isReleased || controller.abort()))
    const { push, end } = yield* Effect.promise(async () => framing(onFrame))
    const { body } = yield* http.execute(call, controller.signal)
    const reader = (body ?? new Blob([]).stream()).getReader()

    const processChunk = ({ value }: { readonly value?: Uint8Array | undefined }) => {
      if (value !== undefined) return push(value)
      end?.()
      return false
    }
    const release = async () => {
      isReleased = true
      const abortTimer = setTimeout(() => controller.abort(), closeTimeoutMs).unref()
      while ((await reader.read().catch(() => undefined))?.done === false);
      clearTimeout(abortTimer)
    }
    return { read: () => reader.read().then(processChunk), release }
  })
})
