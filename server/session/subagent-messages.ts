import { Effect } from "effect"
import type { Part, StoredMessage } from "#common/records/message.ts"
import type { Session } from "#server/history/session/session.ts"
import type { NotFoundError } from "#server/runtime/error/not-found.ts"

/**
 * Returns the messages, followed by those that subagents have written for them, at any depth. Conversations of
 * subagents that the user has deleted are missing.
 */
export const withSubagents = Effect.fnUntraced(function* (
  readAll: (sessionID: string) => Effect.Effect<readonly StoredMessage[], NotFoundError>,
  messages: readonly StoredMessage[]
) {
  const all = [...messages]
  const seen = new Set<string>()
  // The loop also visits the messages that it appends.
  for (const { parts } of all) {
    for (const { sessionID, startedAt, isBackground } of parts.flatMap(taskIn)) {
      if (seen.has(sessionID)) continue
      seen.add(sessionID)
      const subagentMessages = yield* Effect.catchTag(readAll(sessionID), "NotFoundError", () => Effect.succeed([]))
      // The subagent may have worked on an earlier task before.
      const forThisTask = subagentMessages.filter(({ info }) => info.time.created >= startedAt)
      all.push(...(isBackground ? forThisTask : forThisTask.map(withoutOldPatches)))
    }
  }
  return all
})

interface Call {
  readonly sessionID: string
  readonly messageID: string
  readonly callID: string
}

/** Returns the call in the user's own conversation for which a subagent has made this one. */
export const callOfUser = Effect.fnUntraced(function* (
  sessions: Pick<Session["Service"], "get" | "messages">,
  call: Call
) {
  let current = call
  while (true) {
    const { parentID: sessionID } = yield* sessions.get(current.sessionID)
    if (sessionID === undefined) return current
    const messages = yield* sessions.messages({ sessionID })
    const found = messages
      .flatMap(({ parts }) => parts)
      .findLast((part) => taskIn(part).some((task) => task.sessionID === current.sessionID))
    if (found?.type !== "tool") return current
    current = { sessionID, messageID: found.messageID, callID: found.callID }
  }
})

/**
 * Earlier versions stored patches without a time, and recorded the same changes once more with the call of the
 * subagent.
 */
const withoutOldPatches = ({ info, parts }: StoredMessage): StoredMessage => ({
  info,
  parts: parts.filter((part) => part.type !== "patch" || part.time !== undefined)
})

function taskIn(part: Part) {
  if (part.type !== "tool" || part.tool !== "task" || part.state.status === "pending") return []
  const { time, metadata } = part.state
  const sessionID = metadata?.["sessionId"]
  if (typeof sessionID !== "string") return []
  return [{ sessionID, startedAt: time.start, isBackground: metadata?.["background"] === true }]
}
