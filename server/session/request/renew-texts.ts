// Keeps the texts of attachments readable. Their folder is emptied after a week, and another server, to which the
// conversation is moved, has its own.

import { Effect } from "effect"
import type { StoredMessage, TextPart } from "#common/records/message.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { Session } from "#server/history/session/session.ts"
import { isSummaryRequest } from "#server/session/compaction/select.ts"
import { filesBefore, isMissing, makeAttachmentList, savedPaths } from "#server/session/request/attached-text.ts"
import { makePartResolver } from "#server/session/request/part.ts"

export const makeTextRenewal = Effect.gen(function* () {
  const listAttachments = yield* makeAttachmentList
  const messages = yield* MessageV2
  const resolvePart = yield* makePartResolver
  const sessions = yield* Session

  /** Reads the attachments again as if they were attached now. */
  const notesFor = Effect.fnUntraced(function* (message: StoredMessage) {
    const { id: messageID, sessionID, agent } = message.info
    if (isSummaryRequest(message))
      return [yield* listAttachments(filesBefore(yield* messages.all(sessionID), messageID))]
    const files = message.parts.filter((part) => part.type === "file")
    const reader = { sessionID, messageID, agent, rules: [] }
    const parts = (yield* Effect.forEach(files, (file) => resolvePart(file, reader))).flat()
    return parts.flatMap((part) => (part.type === "text" && savedPaths(part.text).length > 0 ? [part.text] : []))
  })

  /**
   * Saves deleted texts again. The notes are replaced too, because they quote the beginning with the numbers of its
   * lines, and a newer version of the program may read a document differently.
   */
  return Effect.fn("SessionPrompt.renewTexts")(
    function* (sessionID: string) {
      for (const message of yield* messages.filterCompacted(sessionID)) {
        const notes = message.parts.filter(
          (part): part is TextPart =>
            part.type === "text" && part.synthetic === true && savedPaths(part.text).length > 0
        )
        const paths = notes.flatMap(({ text }) => savedPaths(text))
        if ((yield* Effect.filter(paths, isMissing)).length === 0) continue
        const renewed = yield* notesFor(message)
        for (const note of notes) {
          const index = renewed.findIndex((text) => subjectOf(text) === subjectOf(note.text))
          const [text = note.text] = index < 0 ? [] : renewed.splice(index, 1)
          if (text !== note.text) yield* sessions.updatePart({ ...note, text })
        }
      }
    },
    Effect.ignoreCause({ log: "Warn", message: "the texts of attachments were not renewed" })
  )
})

/** What the note is about, without the path. */
const subjectOf = (note: string) => note.split(/\. (?:All of it|Its text) is saved as |\n/, 1)[0]
