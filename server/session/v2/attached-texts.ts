// Tells the model where the texts of all attachments are, and keeps them there. Their folder is emptied after a week,
// and another server, to which the conversation is moved, has its own.

import { Effect } from "effect"
import { generateID } from "#common/identifier.ts"
import { SessionEvent } from "#common/records/v2/event.ts"
import type { SessionMessage } from "#common/records/v2/message.ts"
import type { makeSessionPublisher } from "#server/history/v2/announce.ts"
import { SessionHistory } from "#server/history/v2/history.ts"
import { Database } from "#server/runtime/database/database.ts"
import { isMissing, makeAttachmentList, savedPaths } from "#server/session/request/attached-text.ts"
import { toFileRequest } from "#server/session/v2/runner/attachment.ts"
import { isSavedOutput } from "#server/tool/saved-output.ts"

export const makeAttachedTexts = Effect.gen(function* () {
  const { db } = yield* Database
  const listAttachments = yield* makeAttachmentList

  /** Saves the texts, and returns a note with their paths. It is empty if nothing was attached. */
  const list = Effect.fnUntraced(function* (sessionID: string) {
    const messages = yield* SessionHistory.loadAll(db, sessionID)
    const files = messages.flatMap((message) => (message.type === "user" ? (message.files ?? []) : []))
    return yield* listAttachments(files.map(toFileRequest))
  })

  /** Saves deleted texts again. If their paths have changed, the conversation gets a new note. */
  const renew = Effect.fn("SessionRunner.renewTexts")(
    function* (sessionID: string, announce: ReturnType<typeof makeSessionPublisher>) {
      const named = (yield* SessionHistory.loadForRunner(db, sessionID)).flatMap(namedPaths)
      const own = named.filter(isSavedOutput)
      if ((yield* Effect.filter(own.length > 0 ? own : named, isMissing)).length === 0) return
      const text = yield* list(sessionID)
      if ((yield* Effect.filter(named, isMissing)).length === 0) return
      if (savedPaths(text).some((path) => !named.includes(path)))
        yield* announce(SessionEvent.Synthetic, { messageID: generateID("message"), text })
    },
    Effect.ignoreCause({ log: "Warn", message: "the texts of attachments were not renewed" })
  )

  return { list, renew }
})

function namedPaths(message: SessionMessage) {
  const text = message.type === "synthetic" ? message.text : message.type === "compaction" ? message.recent : ""
  return text.split("\n\n").flatMap(savedPaths)
}
