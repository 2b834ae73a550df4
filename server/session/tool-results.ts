// What a model says, and then the results of the tools that it calls.

import { Stream } from "effect"
import { isRecord } from "#common/json.ts"
import { fromProviderError } from "#server/llm/call-error.ts"
import { type LLMEvent } from "#server/llm/event.ts"
import { type LocalTools, ToolRuntime } from "#server/llm/tool-runtime.ts"

type Call = Extract<LLMEvent, { readonly type: "tool-call" }>
type End = Extract<LLMEvent, { readonly type: "step-finish" | "finish" | "provider-error" }>
const isEnd = (event: LLMEvent): event is End =>
  event.type === "step-finish" || event.type === "finish" || event.type === "provider-error"

/**
 * No tool begins before the answer is whole: an answer that breaks off is asked for again, and one that was cut short
 * may lack the call that makes the others right. The end is told last, when all that belongs to the step has happened.
 */
export const withToolResults = <E, R>(answer: Stream.Stream<LLMEvent, E, R>, tools: LocalTools) =>
  Stream.suspend(() => {
    const calls: Array<Call> = []
    const ends: Array<End> = []
    const words = Stream.filter(answer, (event) => {
      if (event.type === "tool-call" && event.providerExecuted !== true) calls.push(acceptable(event, tools))
      else if (isEnd(event)) ends.push(event)
      else return true
      return false
    })
    const rest = Stream.suspend(() => {
      const [end] = ends
      if (end?.type === "provider-error") return Stream.fail(fromProviderError(end))
      const isWhole = end?.reason === "stop" || end?.reason === "tool-calls"
      const results = isWhole ? run(calls, tools) : Stream.fromIterable(calls.map(notRun(`${end?.reason}`)))
      return Stream.fromArray<LLMEvent>(calls).pipe(Stream.concat(results), Stream.concat(Stream.fromArray(ends)))
    })
    return Stream.concat(words, rest)
  })

const run = (calls: ReadonlyArray<Call>, tools: LocalTools) =>
  Stream.fromArray(calls).pipe(
    Stream.mapEffect((call) => ToolRuntime.dispatch(tools, call), { concurrency: "unbounded", unordered: true }),
    Stream.flattenIterable
  )

const notRun =
  (reason: string) =>
  ({ id, name }: Call): LLMEvent => {
    return { type: "tool-error", id, name, message: `The call was not run, because the answer ended early: ${reason}` }
  }

/** A call that can't be taken as it stands goes to the tool "invalid", which tells the model what is wrong with it. */
const acceptable = (call: Call, tools: LocalTools): Call => {
  const name = [call.name, call.name.toLowerCase()].find((name) => Object.hasOwn(tools, name))
  if (name !== undefined && isRecord(call.input)) return { ...call, name }
  if (!Object.hasOwn(tools, "invalid")) return call
  const error = name === undefined ? `There is no tool "${call.name}"` : whatIsWrong(call.input)
  return { ...call, name: "invalid", input: { tool: call.name, error } }
}

/** Arguments that are no JSON have stayed text. */
const whatIsWrong = (input: unknown) => {
  try {
    if (typeof input === "string") JSON.parse(input)
    return "The arguments have to be one JSON object"
  } catch (error) {
    return (error as Error).message
  }
}
