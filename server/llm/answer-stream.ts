// The frames of a transport, told as events. Every word of every answer passes here, so the way from the bytes to the
// events is plain calls, with one effect for all that arrives together.

import { Cause, Effect, type Scope, Stream } from "effect"
import { isReadonlyArrayNonEmpty, type NonEmptyReadonlyArray } from "effect/Array"
import { eventError, LLMError, streamError } from "#server/llm/error.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import type { ProtocolRequest } from "#server/llm/model.ts"
import type { Protocol } from "#server/llm/protocol/protocol.ts"
import { StreamLifecycle } from "#server/llm/protocol/stream-lifecycle.ts"
import { maskSecrets } from "#server/llm/secret-text.ts"
import type { Fetch, HttpCall } from "#server/llm/transport/call.ts"
import type { Frame, Incoming } from "#server/llm/transport/transport.ts"

type Open = (onFrame: (frame: Frame) => void) => Effect.Effect<Incoming, LLMError, Scope.Scope | Fetch>
type Pull = Effect.Effect<NonEmptyReadonlyArray<LLMEvent>, LLMError | Cause.Done>

/** An answer that ends before its protocol says so has failed. What came before a failure still counts. */
export const readAnswer = (protocol: Protocol, request: ProtocolRequest, call: HttpCall, open: Open) =>
  Effect.gen(function* () {
    const { provider, route } = request.model
    const label = `${provider}/${route.id}`
    const answer = new StreamLifecycle((text) => maskSecrets(text, call))
    const { step, end } = protocol.read(answer, request)
    let failure: LLMError | undefined

    const incoming = yield* open((frame) => {
      if (answer.isOver) return
      try {
        step(typeof frame === "string" ? JSON.parse(frame) : frame)
      } catch (error) {
        if (error instanceof LLMError) throw error
        const raw = maskSecrets(typeof frame === "string" ? frame : JSON.stringify(frame), call)
        throw eventError(route.id, `Invalid ${label} stream event`, raw)
      }
    })

    const next = async (): Promise<Pull> => {
      while (!answer.isOver && failure === undefined) {
        try {
          const canFollow = await incoming.read()
          if (!canFollow && !answer.isOver) end?.()
          if (answer.isOver) incoming.release?.()
          else if (!canFollow) failure = streamError(route.id, "The answer arrived incomplete")
        } catch (error) {
          failure = error instanceof LLMError ? error : streamError(route.id, `Failed to read ${label} stream`, error)
        }
        const events = answer.take()
        if (isReadonlyArrayNonEmpty(events)) return Effect.succeed(events)
      }
      return failure === undefined || answer.isOver ? Cause.done() : Effect.fail(failure)
    }
    return Stream.fromPull(Effect.succeed(Effect.flatten(Effect.promise(next))))
  }).pipe(Stream.unwrap)
