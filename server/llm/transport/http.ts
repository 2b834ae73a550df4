// The answer is the body of an HTTP response.

import { Effect } from "effect"
import type { Frame, Transport } from "#server/llm/transport/transport.ts"

/** Cuts bytes into frames, however they arrive. */
export type Framing = (onFrame: (frame: Frame) => void) => Framer | Promise<Framer>

export interface Framer {
  /** Says whether more can follow. */
  readonly push: (bytes: Uint8Array) => boolean
  /** Nothing more will come. */
  readonly end?: () => void
}

/** What a server may take to close an exchange that is over. Nobody waits for it. */
const closingMs = 250

export const httpJson = (framing: Framing): Transport => ({
  id: "http-json",
  frames: Effect.fnUntraced(function* (call, { http }, onFrame) {
    const controller = new AbortController()
    let isReleased = false
    yield* Effect.addFinalizer(() => Effect.sync(() => isReleased || controller.abort()))
    const { push, end } = yield* Effect.promise(async () => framing(onFrame))
    const { body } = yield* http.execute(call, controller.signal)
    const reader = (body ?? new Blob([]).stream()).getReader()

    const take = ({ value }: { readonly value?: Uint8Array | undefined }) => {
      if (value !== undefined) return push(value)
      end?.()
      return false
    }
    const release = async () => {
      isReleased = true
      const late = setTimeout(() => controller.abort(), closingMs).unref()
      while ((await reader.read().catch(() => undefined))?.done === false);
      clearTimeout(late)
    }
    return { read: () => reader.read().then(take), release }
  })
})
