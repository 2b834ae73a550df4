// The answer is the body of an HTTP response.

import { Effect } from "effect"
import { transportError } from "#server/llm/error.ts"
import { type Refusal, refusalError } from "#server/llm/http-failure.ts"
import { Fetch, type HttpCall, type Transport } from "#server/llm/transport/transport.ts"

/** Cuts bytes into events, however they arrive. Says whether more can follow. */
export type Framing = (onEvent: (event: unknown) => void) => {
  readonly push: (bytes: Uint8Array) => boolean
  /** Nothing more will come. */
  readonly end?: () => void
}

/** What a server may take to close an exchange that is over. */
const closingMs = 250

export const http = (framing: Framing): Transport =>
  Effect.fnUntraced(function* (call, onEvent) {
    const controller = yield* Effect.acquireRelease(
      Effect.sync(() => new AbortController()),
      (controller) => Effect.sync(() => controller.abort())
    )
    const response = yield* execute(call, controller.signal)
    const reader = response.body?.getReader()
    const frames = framing(onEvent)

    const read = async () => {
      const next = await reader?.read().catch((cause) => {
        throw brokenOff(cause)
      })
      if (next?.value !== undefined) return frames.push(next.value)
      frames.end?.()
      return false
    }
    const finish = async () => {
      const late = setTimeout(() => controller.abort(), closingMs)
      while ((await reader?.read().catch(() => undefined))?.done === false);
      clearTimeout(late)
    }
    return { read, finish }
  })

/** Nobody tries again here: that is for the caller to decide. */
const execute = Effect.fnUntraced(function* (call: HttpCall, signal: AbortSignal) {
  const { url, headers, body } = call
  const send = yield* Fetch
  const response = yield* Effect.tryPromise({
    try: () => send(url, { method: "POST", headers, body, signal }),
    catch: brokenOff
  })
  if (response.ok) return response
  const { status, headers: told } = response
  return yield* refused(call, { status, headers: Object.fromEntries(told) }, () => response.text())
})

/** A refusal says why, unless it takes too long over it. */
export const refused = Effect.fnUntraced(function* (
  call: HttpCall,
  head: Omit<Refusal, "body">,
  read: () => Promise<string>
) {
  const body = yield* Effect.promise(() => read().catch(() => "")).pipe(
    Effect.timeoutOrElse({ duration: "5 seconds", orElse: () => Effect.succeed("") })
  )
  return yield* refusalError(call, { ...head, body })
})

const brokenOff = (cause: unknown) => transportError(cause instanceof Error ? cause.message : String(cause), cause)
