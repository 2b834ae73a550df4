// Streams one answer of the model. Stores its events as they arrive, and runs its tool calls meanwhile.

import { Cause, Data, Effect, Exit, FiberSet, Schedule, Stream } from "effect"
import { MessageAbortedError, type StoredError } from "#common/records/message.ts"
import { EmptyTokens } from "#common/records/session.ts"
import { SessionEvent } from "#common/records/v2/event.ts"
import type { FileChanges, SessionError } from "#common/records/v2/message.ts"
import type { ModelV2 } from "#common/records/v2/provider.ts"
import { fromError } from "#server/history/stored-error.ts"
import { getUsage } from "#server/history/usage.ts"
import type { makeSessionPublisher } from "#server/history/v2/announce.ts"
import { asCallError, fromProviderError } from "#server/llm/call-error.ts"
import type { LLMClient } from "#server/llm/client.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import type { LLMRequest } from "#server/llm/model.ts"
import { stopRepeatedText } from "#server/llm/repeated-text.ts"
import { ToolFailure } from "#server/llm/tool-runtime.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { filteredError } from "#server/session/loop/progress.ts"
import { mayRepeat } from "#server/session/retry.ts"
import { createLLMEventPublisher, type Settlement } from "#server/session/v2/runner/publisher.ts"
import { streamAnswer } from "#server/session/v2/stream-answer.ts"
import { PermissionDeclinedError } from "#server/tool/v2/permission/error.ts"
import { QuestionV2RejectedError } from "#server/tool/v2/question/question.ts"

type EventOf<Type extends LLMEvent["type"]> = Extract<LLMEvent, { readonly type: Type }>

interface AnswerInput {
  readonly announce: ReturnType<typeof makeSessionPublisher>
  readonly assistantMessageID: string
  /** Creates the message. */
  readonly begin: Effect.Effect<unknown>
  readonly client: LLMClient["Service"]
  readonly request: LLMRequest
  readonly info: ModelV2
  readonly runTool: (call: EventOf<"tool-call">) => Effect.Effect<Settlement, Error>
  /** Returns the snapshots before and after the step, and the files that differ. */
  readonly changes: Effect.Effect<{
    readonly start?: string
    readonly snapshot?: string
    readonly files?: readonly string[]
    readonly changes?: readonly FileChanges[]
    readonly hasPrograms?: boolean
  }>
}

/**
 * A failed answer. If the model had begun to write, the message contains that text and the error. Otherwise there is no
 * message until `storeFailure` is run, because another attempt may still succeed.
 */
export class AnswerFailed extends Data.TaggedError("AnswerFailed")<{
  readonly error: StoredError
  readonly storeFailure?: Effect.Effect<void>
  /** Whether the model has called tools. Another attempt then continues from their results. */
  readonly hasCalls: boolean
  readonly mayRepeat: boolean
  /** How many characters the model has written, with its reasoning and the arguments of its calls. */
  readonly answerLength: number
}> {}

/**
 * Returns "continued" if the model waits for the results of its calls, "failed" if all of these failed, and "answered"
 * if it made none or the user has refused a question. Afterwards nothing of the answer is open, even if it failed.
 */
export const answer = Effect.fn("SessionRunner.answer")(function* (input: AnswerInput) {
  const { announce, assistantMessageID, client, request, info, runTool } = input
  const publisher = createLLMEventPublisher(announce, assistantMessageID)
  let finish: EventOf<"finish"> | undefined
  let answerLength = 0
  let hasBegun = false
  let hasCalls = false
  let hasSucceeded = false
  let isRefused = false
  const begin = Effect.suspend(() => {
    if (hasBegun) return Effect.void
    hasBegun = true
    return input.begin
  })

  const runCall = (call: EventOf<"tool-call">) =>
    runTool(call).pipe(
      // Only the tool can be interrupted. Its result is stored in any case.
      Effect.interruptible,
      Effect.catchCause((cause) => {
        if (Cause.hasInterrupts(cause)) return Effect.succeed(interruptedResult)
        const error = Cause.squash(cause)
        isRefused ||= isRefusal(error)
        return Effect.succeed(errorResult(error))
      }),
      Effect.flatMap((settlement) => {
        hasSucceeded ||= settlement.result.type !== "error"
        return publisher.settle(call.id, settlement)
      }),
      Effect.uninterruptible
    )

  const exchange = Effect.gen(function* () {
    const calls = yield* FiberSet.make<void>()
    // On a timer instead of with the next text, because a model can pause for minutes.
    yield* Effect.forkScoped(Effect.schedule(publisher.storeNewText, Schedule.spaced("1 second")))
    const events = Stream.mapError(stopRepeatedText(streamAnswer(client, request, info)), asCallError)
    const reading = Stream.runForEach(events, (event) => {
      if (event.type === "provider-error") return Effect.fail(fromProviderError(event))
      if (event.type === "finish") finish = event
      if ("text" in event) answerLength += event.text.length
      const written = Effect.andThen(begin, publisher.write(event))
      if (event.type !== "tool-call" || event.providerExecuted) return written
      hasCalls = true
      return Effect.andThen(written, FiberSet.run(calls, runCall(event)))
    })
    // If the connection breaks, tools that have started can still finish.
    const exit = yield* Effect.exit(reading)
    yield* FiberSet.awaitEmpty(calls)
    yield* exit
  }).pipe(Effect.scoped)

  const storeError = (error: StoredError) =>
    Effect.asVoid(announce(SessionEvent.StepFailed, { assistantMessageID, error: toSessionError(error) }))

  const errorOf = (exit: Exit.Exit<void, unknown>, reason: string) => {
    if (Exit.isSuccess(exit)) return reason === "content-filter" ? filteredError : undefined
    if (Cause.hasInterrupts(exit.cause)) return new MessageAbortedError({ message: "Aborted" }).toObject()
    return fromError(Cause.squash(exit.cause), { providerID: info.providerID })
  }

  const finishStep = Effect.fnUntraced(function* (exit: Exit.Exit<void, unknown>) {
    const { usage = {}, providerMetadata: metadata, reason = "error" } = finish ?? {}
    const error = errorOf(exit, reason)
    if (error !== undefined && !MessageAbortedError.isInstance(error) && !hasBegun) {
      return new AnswerFailed({
        error,
        storeFailure: Effect.andThen(begin, storeError(error)),
        hasCalls,
        mayRepeat: mayRepeat(info),
        answerLength
      })
    }
    yield* begin
    yield* publisher.flush
    const changed = yield* input.changes
    // The cost and the changes of a stopped answer count too.
    if (finish !== undefined || changed.changes?.length || changed.hasPrograms) {
      const used = getUsage({ usage, ...(metadata && { metadata }), model: { cost: pricesOf(info) } })
      const {
        cost,
        tokens: { total: _, ...tokens }
      } = finish === undefined ? { cost: 0, tokens: EmptyTokens } : used
      yield* announce(SessionEvent.StepEnded, { assistantMessageID, finish: reason, cost, tokens, ...changed })
    }
    if (error === undefined) return undefined
    yield* storeError(error)
    return new AnswerFailed({ error, hasCalls, mayRepeat: mayRepeat(info), answerLength })
  })

  const failure = yield* Effect.uninterruptibleMask((restore) =>
    Effect.flatMap(Effect.exit(restore(exchange)), (exit) =>
      Effect.flatMap(finishStep(exit), (failure) =>
        Exit.isFailure(exit) && Cause.hasInterrupts(exit.cause) ? Effect.interrupt : Effect.succeed(failure)
      )
    )
  )
  if (failure !== undefined) return yield* failure
  if (!hasCalls || isRefused) return "answered"
  return hasSucceeded ? "continued" : "failed"
})

/** Whether the user has refused a question, or that the model goes on with a call that it repeats. */
const isRefusal = (error: unknown) =>
  error instanceof QuestionV2RejectedError ||
  (error instanceof ToolFailure && error.error instanceof PermissionDeclinedError)

const interruptedResult: Settlement = { result: { type: "error", value: "The tool was interrupted" } }
const errorResult = (error: unknown): Settlement => ({ result: { type: "error", value: errorMessage(error) } })

export const toSessionError = ({ name: type, data }: StoredError): SessionError => ({
  type,
  message: "message" in data ? data.message : type
})

/** The first entry holds the base prices. */
const pricesOf = ({ cost: [base, ...tiers] }: ModelV2) => ({
  ...(base ?? { input: 0, output: 0, cache: { read: 0, write: 0 } }),
  tiers: tiers.flatMap(({ tier, ...prices }) => (tier === undefined ? [] : [{ tier, ...prices }]))
})
