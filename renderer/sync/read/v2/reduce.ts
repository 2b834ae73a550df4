// Applies events to a second-generation conversation. Pure functions.

import { withoutAbsent } from "#common/json.ts"
import type { WireItem, WireMessage, WireTool } from "#common/records/v2/wire.ts"
import type { Item } from "#renderer/sync/read/v2/projection.ts"
import type { ConversationEvent } from "#renderer/sync/server/event/conversation.ts"
import { appendDelta } from "#renderer/sync/session/conversation/delta.ts"

/**
 * An empty `changedIDs` means that nothing changed. After a revert, `changedIDs` names messages
 * that are no longer in `messages`. `missing` can accompany a changed message, as after a gap in
 * its text.
 */
export interface Reduction {
  readonly sessionID: string
  readonly messages: readonly WireMessage[]
  /** The ids of the changed messages. */
  readonly changedIDs: readonly string[]
  /** The id of a message that must be loaded, because it or a part of its text is missing. */
  readonly missing?: string
}

type Assistant = Item<"assistant">
type TextKind = "text" | "reasoning"

/** Ignores events that don't fit the state of their message, because the list can be newer than an event. */
export function reduce(messages: readonly WireMessage[], event: ConversationEvent): Reduction | undefined {
  // Times come from the event when it has one, so applying it late doesn't shift them. The local
  // clock is only the fallback.
  const { type, data, created: now = Date.now() } = event
  const { sessionID } = data
  // An event that carries a message is handled here whatever its type, so it never reaches the
  // switch.
  if ("message" in data && data.message) return addMessage(messages, data.message, sessionID)

  // `kind` is never "tool", so the check inside only narrows the type for `change`.
  const updateText = (kind: TextKind, ordinal: number, change: (item: TextItem) => TextItem) =>
    updateContent(messages, answerOf(data), sessionID, kind, ordinal, (item) =>
      item.type === "tool" ? item : change(item)
    )
  const updateCall = (change: (tool: WireTool) => WireTool) => updateTool(messages, event, sessionID, change)
  // The item goes to the end, which makes its ordinal the number of earlier items of its kind.
  // Nothing here looks for duplicates, so callers must do that first.
  const addContent = (item: WireItem) =>
    updateAssistant(messages, answerOf(data), sessionID, (answer) => ({
      ...answer,
      content: [...answer.content, item]
    }))

  switch (type) {
    case "session.input.promoted":
      // The event has only an id, so the list stays as it is and the id is reported as missing if
      // no message has it.
      return unchanged(messages, sessionID, data.inputID)
    case "session.step.started":
      return unchanged(messages, sessionID, data.assistantMessageID)
    case "session.revert.committed": {
      // The named message is kept and everything after it goes. With the ids a, b, c, d and a
      // revert to b, `last` is 1, a and b remain, and c and d are reported as changed. An unknown
      // id removes nothing.
      const last = messages.findIndex(({ id }) => id === data.messageID)
      const remaining = last < 0 ? messages : messages.slice(0, last + 1)
      return { sessionID, messages: remaining, changedIDs: messages.slice(remaining.length).map(({ id }) => id) }
    }
    case "session.shell.ended":
      // The message is found by its shell id, because the event doesn't give a message id here.
      // Without a match, nothing changes and nothing is reported as missing.
      return updateMessage(
        messages,
        (item) => item.type === "shell" && item.shellID === data.callID,
        (item) =>
          item.type === "shell"
            ? { ...withCompletedTime(item, now), status: "exited", output: { output: data.output, truncated: false } }
            : item,
        sessionID
      )
    case "session.step.ended": {
      const { finish, cost, tokens } = data
      return updateAssistant(messages, data.assistantMessageID, sessionID, (answer) => ({
        ...withCompletedTime(answer, now),
        finish,
        cost,
        tokens
      }))
    }
    case "session.step.failed":
      return updateAssistant(messages, data.assistantMessageID, sessionID, (answer) => ({
        ...withCompletedTime(answer, now),
        error: data.error
      }))
    case "session.text.started":
      // The check must come first, or an event that the list already reflects would add a second,
      // empty item and shift the later ordinals. If the answer itself is absent, the check finds
      // nothing and `addContent` reports the answer as missing.
      return skipKnownText(messages, data, "text") ?? addContent({ type: "text", text: "", time: { created: now } })
    case "session.reasoning.started": {
      const state = withoutAbsent({ state: data.providerMetadata })
      return (
        skipKnownText(messages, data, "reasoning") ??
        addContent({ type: "reasoning", text: "", ...state, time: { created: now } })
      )
    }
    case "session.text.delta":
    case "session.reasoning.delta": {
      // The callback runs before `updateText` returns, so the flag is final when it is read below.
      // If no item has this ordinal, the callback doesn't run and no gap is reported.
      let hasGap = false
      const reduction = updateText(type === "session.text.delta" ? "text" : "reasoning", data.ordinal, (item) => {
        // A completed item already has its whole text, so a late delta must not extend it. An
        // undefined result counts as a gap: the item keeps its text, and the message is reported
        // for loading.
        const extendedText = item.time?.completed === undefined ? appendDelta(item.text, data) : item.text
        hasGap = extendedText === undefined
        return extendedText === undefined ? item : { ...item, text: extendedText }
      })
      return hasGap ? { ...reduction, missing: data.assistantMessageID } : reduction
    }
    case "session.text.ended":
      // The final text replaces what the deltas built up, which also closes any gap. The completed
      // time then makes later deltas ineffective.
      return updateText("text", data.ordinal, (item) => ({ ...endText(item, now), text: data.text }))
    case "session.reasoning.ended": {
      const state = withoutAbsent({ state: data.providerMetadata })
      return updateText("reasoning", data.ordinal, (item) => ({ ...endText(item, now), text: data.text, ...state }))
    }
    case "session.tool.input.started": {
      const { callID: id, name } = data
      // A second item with this id would be the one that later events change, because `updateTool`
      // picks the last, and the input received so far would stay behind in the first.
      if (findTool(messages, data.assistantMessageID, id)) return unchanged(messages, sessionID)
      return addContent({ type: "tool", id, name, time: { created: now }, state: { status: "streaming", input: "" } })
    }
    case "session.tool.input.delta":
    case "session.tool.input.ended":
      return updateCall((tool) => {
        // Once the call runs, its input is no longer a partial string, so late input events are
        // ignored.
        if (tool.state.status !== "streaming") return tool
        // A delta is appended, while the end event brings the whole text and replaces the sum of
        // the deltas.
        const input = type === "session.tool.input.ended" ? data.text : tool.state.input + data.delta
        return { ...tool, state: { status: "streaming", input } }
      })
    case "session.tool.called":
      // The streamed string gives way to the final input. Metadata and content start empty, so
      // `finishTool` can read all three from a running call.
      return updateCall((tool) => ({
        ...tool,
        time: { ...tool.time, ran: now },
        ...withoutAbsent({ providerState: data.provider?.metadata }),
        state: { status: "running", input: data.input, metadata: {}, content: [] }
      }))
    case "session.tool.progress":
      return updateCall((tool) => {
        const { metadata, content } = data
        // Progress replaces the earlier metadata and content instead of merging with them.
        return tool.state.status === "running" ? { ...tool, state: { ...tool.state, metadata, content } } : tool
      })
    case "session.tool.success":
    case "session.tool.failed":
      // The cast is needed because checking the destructured `type` doesn't narrow `event` itself.
      return updateCall((tool) => finishTool(tool, event as ToolEndEvent, now))
    default:
      // Undefined means that there is no rule for this type of event, unlike a reduction without
      // changes.
      return undefined
  }
}

type TextItem = Exclude<WireItem, WireTool>
type ToolEndEvent = Extract<ConversationEvent, { type: "session.tool.success" | "session.tool.failed" }>

/**
 * Moves a call to its final state. A failure keeps the metadata and content of the last progress,
 * while a success takes those of the event: after progress with content [x], a failure shows [x],
 * and a success with [y] shows [y].
 */
function finishTool(tool: WireTool, { type, data }: ToolEndEvent, now: number): WireTool {
  const { state } = tool
  // A finished call is returned as it is, so the first result stands.
  if (state.status !== "running" && state.status !== "streaming") return tool
  // A call can end while its input is still streaming. That input is a partial string, so an empty
  // record takes its place.
  const shared = state.status === "running" ? state : { input: {}, metadata: {}, content: [] }
  const { input, metadata, content } = shared
  return {
    ...withCompletedTime(tool, now),
    ...withoutAbsent({ providerResultState: data.provider?.metadata }),
    state:
      type === "session.tool.failed"
        ? { status: "error", input, metadata, content, error: data.error }
        : { status: "completed", input, metadata: data.metadata, content: data.content }
  }
}

const answerOf = (data: ConversationEvent["data"]) => ("assistantMessageID" in data ? data.assistantMessageID : "")

/**
 * The list is copied, so a new array is no sign of a change; `changedIDs` is. With the messages a
 * and b, requiring c sets `missing` to c, and requiring a sets nothing.
 */
const unchanged = (messages: readonly WireMessage[], sessionID: string, requiredID?: string): Reduction => ({
  sessionID,
  messages: [...messages],
  changedIDs: [],
  ...(requiredID !== undefined && !messages.some(({ id }) => id === requiredID) && { missing: requiredID })
})

/** Adds a message, unless the list is newer than the event and already contains it. */
const addMessage = (messages: readonly WireMessage[], message: WireMessage, sessionID: string): Reduction =>
  messages.some(({ id }) => id === message.id)
    ? unchanged(messages, sessionID)
    : { sessionID, messages: [...messages, message], changedIDs: [message.id] }

/**
 * Ordinals start at 0 and count one kind only. If the answer has two texts, ordinal 1 is known
 * because 2 > 1, and ordinal 2 is new, so the result is undefined and the caller adds the item.
 */
function skipKnownText(
  messages: readonly WireMessage[],
  { sessionID, assistantMessageID, ordinal }: { sessionID: string; assistantMessageID: string; ordinal: number },
  kind: TextKind
) {
  const answer = findAnswer(messages, assistantMessageID)
  const count = answer?.content.filter((item) => item.type === kind).length ?? 0
  return count > ordinal ? unchanged(messages, sessionID) : undefined
}

const findAnswer = (messages: readonly WireMessage[], id: string) =>
  messages.findLast((item): item is Assistant => item.type === "assistant" && item.id === id)

const findTool = (messages: readonly WireMessage[], answer: string, id: string) =>
  findAnswer(messages, answer)?.content.findLast((item): item is WireTool => item.type === "tool" && item.id === id)

/** Changes the last matching message, and any others with the same id. */
function updateMessage(
  messages: readonly WireMessage[],
  match: (message: WireMessage) => boolean,
  change: (message: WireMessage) => WireMessage,
  sessionID: string
): Reduction {
  const id = messages.findLast(match)?.id
  if (id === undefined) return unchanged(messages, sessionID)
  // Both conditions are needed: a message with the same id that doesn't match, such as one of
  // another type, stays untouched.
  const changed = messages.map((message) => (message.id === id && match(message) ? change(message) : message))
  return { sessionID, messages: changed, changedIDs: [id] }
}

function updateAssistant(
  messages: readonly WireMessage[],
  messageID: string,
  sessionID: string,
  change: (answer: Assistant) => Assistant
): Reduction {
  // This check comes first because `updateMessage` wouldn't report the absent answer as missing.
  if (!findAnswer(messages, messageID)) return unchanged(messages, sessionID, messageID)
  const isAnswer = (message: WireMessage) => message.type === "assistant" && message.id === messageID
  return updateMessage(messages, isAnswer, (message) => change(message as Assistant), sessionID)
}

/** `ordinal` is the position among the items of the same kind. */
function updateContent(
  messages: readonly WireMessage[],
  messageID: string,
  sessionID: string,
  kind: WireItem["type"],
  ordinal: number,
  change: (item: WireItem) => WireItem
): Reduction {
  return updateAssistant(messages, messageID, sessionID, (answer) => {
    // The count starts again for each message and grows only on items of the right kind, because
    // `&&` stops before it otherwise. For text, tool, reasoning, text, ordinal 1 of "text" selects
    // the fourth item. An ordinal that is too high changes no item, but the message is still
    // reported as changed.
    let count = 0
    return {
      ...answer,
      content: answer.content.map((item) => (item.type === kind && count++ === ordinal ? change(item) : item))
    }
  })
}

/** Changes the last call with this id. The ids come from the provider, and may not be unique in an answer. */
function updateTool(
  messages: readonly WireMessage[],
  { data }: ConversationEvent,
  sessionID: string,
  change: (tool: WireTool) => WireTool
) {
  const messageID = answerOf(data)
  // The call is compared by identity below, so of several calls with one id only the last changes.
  // If it is undefined, no item equals it and the content stays the same.
  const known = "callID" in data ? findTool(messages, messageID, data.callID) : undefined
  return updateAssistant(messages, messageID, sessionID, (answer) => ({
    ...answer,
    content: answer.content.map((item) => (item === known ? change(known) : item))
  }))
}

const withCompletedTime = <Record extends { readonly time: { readonly created: number } }>(
  record: Record,
  now: number
) => ({
  ...record,
  time: { ...record.time, completed: now }
})

/**
 * The time of a text item is optional. Without a start, `now` serves as both ends, which gives a
 * duration of zero.
 */
const endText = (item: TextItem, now: number): TextItem => ({
  ...item,
  time: { created: item.time?.created ?? now, completed: now }
})
