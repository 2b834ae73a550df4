// Applies the events of a step to the answer that it writes. Ignores an event that doesn't fit the answer's state.

import type { SessionEventItem } from "#common/records/v2/event.ts"
import type { AssistantItem, AssistantMessage, ToolItem } from "#common/records/v2/message.ts"
import { markAnswerAborted } from "#server/history/v2/mark-aborted.ts"

/**
 * Distributes over the union of events and keeps those whose data names an answer. An event
 * without `assistantMessageID` becomes never and drops out.
 */
type InStep<Item = SessionEventItem> = Item extends { readonly data: { readonly assistantMessageID: string } }
  ? Item
  : never

/** Events that update an existing answer. "step.started" creates one. */
export type AnswerEvent = Exclude<InStep, { readonly type: `${string}.delta` | "session.next.step.started" }>

/**
 * Works without mutation: the result is a copy with the change, or the same answer if the event
 * names an item that it doesn't have. Starting events append an item, and later ones find it again
 * by type and identifier through changeLast.
 */
export function applyAnswerEvent(answer: AssistantMessage, { type, data }: AnswerEvent): AssistantMessage {
  const { timestamp: now } = data
  // Doesn't look for an item with the same identifier. A repeated one is appended as a further
  // item, and later events then go to that one.
  const addItem = (item: AssistantItem) => ({ ...answer, content: [...answer.content, item] })

  switch (type) {
    case "session.next.step.ended": {
      // The snapshot from the start of the step is taken from the answer if the event brings none.
      const { finish, cost, tokens, start = answer.snapshot?.start, snapshot: end, files, changes, hasPrograms } = data
      // Is false if the event has neither a final snapshot nor files. Spreading false adds
      // nothing, so the answer's present snapshot stays. Otherwise the snapshot is replaced as a
      // whole, which is why `start` has to be carried over.
      const snapshot = (end !== undefined || files !== undefined) && {
        snapshot: {
          ...(start !== undefined && { start }),
          ...(end !== undefined && { end }),
          ...(files && { files }),
          ...(changes && { changes }),
          ...(hasPrograms && { hasPrograms })
        }
      }
      return { ...withCompletedTime(answer, now), finish, cost, tokens, ...snapshot }
    }
    case "session.next.step.failed":
      // The error comes after the spread, so the one from the event prevails over any that the
      // marked answer has.
      return { ...markAnswerAborted(answer, now), error: data.error }

    case "session.next.text.started":
      return addItem({ type: "text", id: data.textID, text: "", ...metadataOf(data), time: { created: now } })
    case "session.next.reasoning.started":
      return addItem({ type: "reasoning", id: data.reasoningID, text: "", ...metadataOf(data), time: { created: now } })
    case "session.next.text.kept":
      // Kept text is a further piece and is appended, whereas the text of an ending event replaces
      // all pieces. After "Hel" and "lo", an end with "Hello" leaves "Hello", not the text twice.
      return changeLast(answer, "text", data.textID, (item) => appendText(item, data.text))
    case "session.next.reasoning.kept":
      return changeLast(answer, "reasoning", data.reasoningID, (item) => appendText(item, data.text))
    case "session.next.text.ended":
      return changeLast(answer, "text", data.textID, (item) => completeItem(item, data))
    case "session.next.reasoning.ended":
      return changeLast(answer, "reasoning", data.reasoningID, (item) => completeItem(item, data))

    case "session.next.tool.input.started": {
      // While a call is pending, its input is the raw text from the model. The event that starts
      // the run replaces it with the input proper.
      const state = { status: "pending", input: "" } as const
      return addItem({ type: "tool", id: data.callID, name: data.name, time: { created: now }, state })
    }
    default:
      // Takes the remaining tool events, which all name their call by `callID`. The cast is needed
      // because destructuring separates `type` from `data`, and the compiler no longer sees that
      // they belong together.
      return changeLast(answer, "tool", data.callID, (item) => applyCallEvent(item, { type, data } as CallEvent))
  }
}

type CallEvent = Exclude<
  Extract<AnswerEvent, { readonly type: `session.next.tool.${string}` }>,
  { readonly type: "session.next.tool.input.started" }
>

/**
 * Moves a call from pending through running to completed or error. Progress and end events that
 * don't fit the current state return the call unchanged, so a late event can't overwrite a result.
 */
function applyCallEvent(call: ToolItem, { type, data }: CallEvent): ToolItem {
  const { state, time } = call
  const { timestamp: now } = data
  switch (type) {
    case "session.next.tool.input.ended":
      // Once the call runs, its input is no longer text, and a late event must not turn it back.
      return state.status === "pending" ? { ...call, state: { ...state, input: data.text } } : call
    case "session.next.tool.called": {
      // Starts with empty output, so that a call which fails before any progress still has these
      // fields to hand on.
      const running = { status: "running", input: data.input, structured: {}, content: [] } as const
      return { ...call, provider: data.provider, time: { ...time, ran: now }, state: running }
    }
    case "session.next.tool.progress": {
      const { structured, content } = data
      // Each progress event carries the whole output so far as it should be shown: it replaces the
      // earlier output and isn't added to it.
      return state.status === "running" ? { ...call, state: { ...state, structured, content } } : call
    }
    case "session.next.tool.success": {
      // The completed state takes its input from the running one, so there must have been a run.
      if (state.status !== "running") return call
      const { structured, content, outputPaths = [] } = data
      const done = {
        status: "completed",
        input: state.input,
        structured,
        content,
        outputPaths,
        ...resultOf(data)
      } as const
      return { ...completeCall(call, data), state: done }
    }
    case "session.next.tool.failed": {
      // A pending call can fail too, for example before its input is complete.
      if (state.status !== "running" && state.status !== "pending") return call
      // The raw input text of a pending call isn't carried over; an empty record takes its place.
      // A running call keeps its input and the output that it had so far.
      const { input, structured, content } =
        state.status === "running" ? state : { input: {}, structured: {}, content: [] }
      const failed = { status: "error", error: data.error, input, structured, content, ...resultOf(data) } as const
      return { ...completeCall(call, data), state: failed }
    }
  }
}

type CallResultData = Extract<
  CallEvent,
  { readonly data: { readonly provider: unknown; readonly result?: unknown } }
>["data"]

/** Keeps the provider's metadata of the call beside those of its result. */
function completeCall(call: ToolItem, { provider, timestamp }: CallResultData): ToolItem {
  // A call that fails while pending has no provider data yet, hence the defaults. `executed` stays
  // true if either the call or its result says so.
  const { executed = false, metadata } = call.provider ?? {}
  return {
    ...call,
    provider: {
      executed: provider.executed || executed,
      ...(metadata && { metadata }),
      ...(provider.metadata && { resultMetadata: provider.metadata })
    },
    time: { ...call.time, completed: timestamp }
  }
}

/** Changes the last item with this identifier. Identifiers come from the provider and may repeat within an answer. */
function changeLast<const Type extends AssistantItem["type"]>(
  answer: AssistantMessage,
  type: Type,
  id: string,
  change: (item: Extract<AssistantItem, { readonly type: Type }>) => AssistantItem
): AssistantMessage {
  // Compares the type as well, because a text and a reasoning item may have the same identifier.
  const at = answer.content.findLastIndex((item) => item.type === type && item.id === id)
  if (at < 0) return answer
  const item = answer.content[at] as Extract<AssistantItem, { readonly type: Type }>
  return { ...answer, content: answer.content.with(at, change(item)) }
}

/**
 * Keeps the creation time and replaces an earlier completion time.
 */
export const withCompletedTime = <Message extends { readonly time: { readonly created: number } }>(
  message: Message,
  time: number
) => ({ ...message, time: { ...message.time, completed: time } })

/** Ignores text that arrives after the item's end, which already contains it. */
const appendText = <Item extends Exclude<AssistantItem, ToolItem>>(item: Item, text: string): Item =>
  item.time.completed === undefined ? { ...item, text: item.text + text } : item

/**
 * Metadata from the start of the item survives if the end brings none.
 */
const completeItem = <Item extends Exclude<AssistantItem, ToolItem>>(
  item: Item,
  data: { readonly text: string; readonly timestamp: number; readonly providerMetadata?: Item["providerMetadata"] }
): Item => ({ ...withCompletedTime(item, data.timestamp), text: data.text, ...metadataOf(data) })

/**
 * Leaves the key out instead of setting it to undefined, which would erase earlier metadata when
 * spread over an item.
 */
const metadataOf = <Metadata>({ providerMetadata }: { readonly providerMetadata?: Metadata }) =>
  providerMetadata === undefined ? {} : { providerMetadata }

/**
 * Null is a result and is kept.
 */
const resultOf = ({ result }: { readonly result?: unknown }) => (result === undefined ? {} : { result })
