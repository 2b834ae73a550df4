import { Effect } from "effect"
import { type Part, type StoredMessage } from "#common/message.ts"
import { type NotFoundError } from "#server/runtime/error/not-found.ts"

/**
 * The messages, followed by those that subagents have written for them, at any depth. The conversation of a subagent that
 * the user has deleted is missing.
 */
export const withSubagents = Effect.fnUntraced(function* (
  readAll: (sessionID: string) => Effect.Effect<ReadonlyArray<StoredMessage>, NotFoundError>,
  messages: ReadonlyArray<StoredMessage>
) {
  const all = [...messages]
  const seen = new Set<string>()
  // A list that grows while it is walked is walked to its new end.
  for (const { parts } of all) {
    for (const { sessionID, begun } of parts.flatMap(taskIn)) {
      if (seen.has(sessionID)) continue
      seen.add(sessionID)
      const written = yield* Effect.catchTag(readAll(sessionID), "NotFoundError", () => Effect.succeed([]))
      // An earlier task may have been given to the same subagent.
      all.push(...written.filter(({ info }) => info.time.created >= begun))
    }
  }
  return all
})

const taskIn = (part: Part) => {
  if (part.type !== "tool" || part.tool !== "task" || part.state.status === "pending") return []
  const sessionID = part.state.metadata?.["sessionId"]
  return typeof sessionID === "string" ? [{ sessionID, begun: part.state.time.start }] : []
}
