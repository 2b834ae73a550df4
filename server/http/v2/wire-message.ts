// Converts a stored message to the format of "/api/".

import type { AssistantItem, SessionMessage, ToolItem } from "#common/records/v2/message.ts"
import type { FileAttachment } from "#common/records/v2/prompt.ts"
import type { Mention, WireFile, WireItem, WireMessage, WireTool } from "#common/records/v2/wire.ts"

/**
 * The user, shell and compaction cases copy named fields, so a field added to those stored types
 * stays out of the answer until it is listed here. The default case returns the stored object
 * itself, not a copy.
 */
export function toWireMessage(message: SessionMessage): WireMessage {
  switch (message.type) {
    case "user": {
      // An absent `files` or `agents` leaves out its key, while an empty array is kept as an empty
      // array.
      const { id, type, text, files, agents, time } = message
      return {
        id,
        type,
        text,
        ...(files && { files: files.map(toWireFile) }),
        ...(agents && { agents: agents.map(({ name, source }) => ({ name, ...mentionField(source) })) }),
        time
      }
    }
    case "shell": {
      const { id, type, command, callID: shellID, output, time } = message
      const status = time.completed === undefined ? "running" : "exited"
      return { id, type, command, shellID, status, output: { output, truncated: false }, time }
    }
    case "assistant": {
      // This works the other way round from the user case: only the three named fields are held
      // back, so a further stored field reaches the client without a change here.
      const { metadata: _note, snapshot: _snapshot, refused: _refused, content, ...answer } = message
      return { ...answer, content: content.map(toWireItem) }
    }
    case "compaction": {
      const { id, type, reason, summary, time } = message
      return { id, type, reason, summary, time }
    }
    default:
      return message
  }
}

function toWireItem(item: AssistantItem): WireItem {
  if (item.type === "tool") return toWireTool(item)
  const { type, text, time, providerMetadata: state } = item
  // Provider metadata of a text item is dropped; other items carry it as `state`.
  return type === "text" ? { type, text, time } : { type, text, time, ...(state && { state }) }
}

function toWireTool({ type, id, name, time, state, provider }: ToolItem): WireTool {
  const { metadata: providerState, resultMetadata: providerResultState } = provider ?? {}
  return {
    type,
    id,
    name,
    time,
    state: toWireState(state),
    ...(providerState && { providerState }),
    ...(providerResultState && { providerResultState })
  }
}

function toWireState(state: ToolItem["state"]): WireTool["state"] {
  if (state.status === "pending") return { status: "streaming", input: state.input }
  const { input, structured: metadata, content } = state
  const shared = { input, metadata, content }
  if (state.status === "running") return { status: "running", ...shared }
  if (state.status === "error") return { status: "error", error: state.error, ...shared }
  // For an empty list the spread operand is `false`, which adds no key.
  return { status: "completed", ...shared, ...(state.outputPaths.length > 0 && { outputPaths: state.outputPaths }) }
}

function toWireFile({ uri, mime, name, description, source }: FileAttachment): WireFile {
  // `data:image/png;base64,AAAA` yields `AAAA`, and the file is sent inline without its URI.
  // Anything else, including a data URI that isn't base64, gives undefined and keeps the URI. The
  // `s` flag lets the payload contain line breaks.
  const [, data] = /^data:[^,]*;base64,(.*)$/s.exec(uri) ?? []
  return {
    mime,
    ...(name !== undefined && { name }),
    ...(description !== undefined && { description }),
    ...(data === undefined ? { source: { type: "uri", uri } } : { source: { type: "inline" }, data }),
    ...mentionField(source)
  }
}

const mentionField = (mention: Mention | undefined) => (mention === undefined ? {} : { mention })
