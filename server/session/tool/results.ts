// Runs the tools that a model calls, and adds their results to the stream of its answer.

import { Effect, Exit, Fiber, Stream } from "effect"
import { isRecord } from "#common/json.ts"
import { fromProviderError } from "#server/llm/call-error.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import { type LocalTools, nativeTools, type Settlement, ToolRuntime } from "#server/llm/tool-runtime.ts"
import { describeArgumentsError, suggestTool } from "#server/tool/invalid.ts"

export type StepFinish = Extract<LLMEvent, { readonly type: "step-finish" }>
type Call = Extract<LLMEvent, { readonly type: "tool-call" }>

interface Options {
  readonly callsComeLast: boolean
  readonly onStepFinish?: ((event: StepFinish) => void) | undefined
}

/**
 * Starts a tool as soon as the consumer has handled its call, while the model continues. Tools that have started finish
 * even if the answer fails. The events that end the answer come last, after all results.
 */
export const withToolResults = <E, R>(
  answer: Stream.Stream<LLMEvent, E, R>,
  tools: LocalTools,
  { callsComeLast, onStepFinish }: Options
) =>
  Stream.unwrap(
    Effect.map(Effect.scope, (scope) => {
      const callIDs = new Set<string>()
      const readyCalls: Call[] = []
      const delayedCalls: Call[] = []
      const toolFibers: Fiber.Fiber<Settlement>[] = []
      const endEvents: LLMEvent[] = []
      let answerExit: Exit.Exit<void, unknown> = Exit.void

      /** Returns the events to pass on now. */
      const sortEvent = (event: LLMEvent): readonly LLMEvent[] => {
        if (event.type === "tool-call" && event.providerExecuted !== true) return sortCall(event)
        if (event.type === "step-finish") onStepFinish?.(event)
        if (event.type === "step-finish" || event.type === "finish") endEvents.push(event)
        else if (event.type === "provider-error") answerExit = Exit.fail(fromProviderError(event))
        else return [event]
        return []
      }

      /**
       * Delays a call with missing or unreadable arguments until the answer ends, which shows whether the answer was
       * cut off.
       */
      const sortCall = (event: Call) => {
        const call = { ...event, id: uniqueID(event.id, callIDs) }
        if (callsComeLast || !isRecord(event.input) || Object.keys(event.input).length === 0) {
          delayedCalls.push(call)
          return []
        }
        return [redirectInvalidCall(call, tools)]
      }

      const startReadyCalls = Effect.suspend(() => {
        if (readyCalls.length === 0) return Effect.void
        return Effect.forEach(readyCalls.splice(0), (call) =>
          Effect.forkIn(ToolRuntime.dispatch(nativeTools(tools), call), scope, { startImmediately: true }).pipe(
            Effect.map((fiber) => toolFibers.push(fiber))
          )
        )
      })

      /**
       * Registers a call only when its event is passed on. Events that arrive together are sorted at once, but passed
       * on one by one.
       */
      const register = (event: LLMEvent) => {
        if (event.type === "tool-call" && event.providerExecuted !== true) readyCalls.push(event)
        return event
      }

      const sorted = Stream.map(Stream.flattenIterable(Stream.map(answer, sortEvent)), register)
      // The consumer pulls again only after it has handled all previous events.
      const answerEvents = Stream.transformPull(sorted, (pull) =>
        Effect.succeed(Effect.andThen(startReadyCalls, pull))
      ).pipe(
        Stream.catch((error) => {
          answerExit = Exit.fail(error)
          return Stream.empty
        })
      )
      const lastCalls = Stream.suspend(() => {
        const isCut = endEvents.some((event) => event.type === "step-finish" && event.reason === "length")
        const calls = Exit.isSuccess(answerExit)
          ? delayedCalls.map((call) => redirectInvalidCall(call, tools, isCut))
          : []
        readyCalls.push(...calls)
        return Stream.fromArray(calls)
      })
      const results = Stream.fromIterableEffect(
        Effect.andThen(startReadyCalls, () =>
          Effect.map(Fiber.joinAll(toolFibers), (settled) => settled.flatMap(({ events }) => events))
        )
      )
      const endOfAnswer = Stream.fromIterableEffect(Effect.suspend(() => Effect.as(answerExit, endEvents)))
      return answerEvents.pipe(Stream.concat(lastCalls), Stream.concat(results), Stream.concat(endOfAnswer))
    })
  )

/** For titles and summaries. Small models go on with the task in them, and call tools that they were not offered. */
export const withoutCalls = <E, R>(answer: Stream.Stream<LLMEvent, E, R>): Stream.Stream<LLMEvent, E, R> =>
  answer.pipe(
    Stream.filter(({ type }) => !type.startsWith("tool-")),
    Stream.map((event) => ("reason" in event && event.reason === "tool-calls" ? { ...event, reason: "stop" } : event))
  )

/**
 * Returns an unused identifier. Some servers use the same one for all calls of an answer, but each call needs its own
 * part.
 */
export function uniqueID(id: string, used: Set<string>) {
  let unusedID = id
  for (let number = used.size; used.has(unusedID); number++) unusedID = `${id}_${number}`
  used.add(unusedID)
  return unusedID
}

/** Redirects an invalid call to the tool "invalid", which returns the error to the model. */
function redirectInvalidCall(call: Call, tools: LocalTools, isCut = false): Call {
  const name = [call.name, call.name.toLowerCase()].find((name) => Object.hasOwn(tools, name))
  if (name !== undefined && isRecord(call.input)) return { ...call, name }
  if (!Object.hasOwn(tools, "invalid")) return call
  const offered = Object.keys(tools).filter((name) => name !== "invalid")
  const error =
    name === undefined
      ? `There is no tool "${call.name}"${suggestTool(call.name, offered)}`
      : argumentsError(call.input, isCut)
  return { ...call, name: "invalid", input: { tool: call.name, error } }
}

/** If it were told about a missing quotation mark, a model would send the same long text again. */
const argumentsError = (input: unknown, isCut: boolean) =>
  isCut && typeof input === "string"
    ? "The answer reached its length limit in the arguments. Use several shorter calls"
    : describeArgumentsError(input)
