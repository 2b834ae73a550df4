// Creates the message for an event that starts one.

import type { JsonRecord } from "#common/json.ts"
import type { SessionEventItem } from "#common/records/v2/event.ts"
import type { SessionMessage } from "#common/records/v2/message.ts"

/** Returns undefined for all other events. `eventMetadata` comes from the event's publisher. */
export function beginMessage({ type, data }: SessionEventItem, eventMetadata?: JsonRecord): SessionMessage | undefined {
  // Messages built here are as old as their event, not as the moment at which it is applied.
  const time = { created: data.timestamp }
  // Spread below, so that a message without metadata lacks the key altogether. System messages and
  // those about a switched agent or model don't take it.
  const metadata = eventMetadata === undefined ? {} : { metadata: eventMetadata }
  switch (type) {
    case "session.next.prompted": {
      const { text, files, agents } = data.prompt
      // Absent attachments leave no keys behind.
      const attached = { ...(files && { files }), ...(agents && { agents }) }
      return { id: data.messageID, type: "user", ...metadata, text, ...attached, time }
    }
    case "session.next.synthetic": {
      const { messageID: id, text, description } = data
      return { id, type: "synthetic", ...metadata, text, ...(description !== undefined && { description }), time }
    }
    case "session.next.context.updated":
      return { id: data.messageID, type: "system", text: data.text, time }
    case "session.next.shell.started": {
      const { messageID: id, callID, command } = data
      // The output is empty because the command has only started.
      return { id, type: "shell", ...metadata, callID, command, output: "", time }
    }
    case "session.next.step.started": {
      const { assistantMessageID: id, agent, model, snapshot: start } = data
      const snapshot = start === undefined ? {} : { snapshot: { start } }
      // The answer starts without content, which the later events of the step add. The snapshot
      // holds just its start, and the end of the step completes it.
      return { id, type: "assistant", ...metadata, agent, model, time, content: [], ...snapshot }
    }
    case "session.next.compaction.ended": {
      const { messageID: id, reason, text: summary, recent } = data
      return { id, type: "compaction", ...metadata, reason, summary, recent, time }
    }
    case "session.next.agent.switched":
      return { id: data.messageID, type: "agent-switched", agent: data.agent, time }
    case "session.next.model.switched":
      return { id: data.messageID, type: "model-switched", model: data.model, time }
    case "session.next.message.copied":
      // A copy keeps its own identifier, time and metadata; those of the event are not used.
      return data.message
    default:
      // Tells the caller that the event starts no message, as with those that change an existing
      // answer.
      return undefined
  }
}
