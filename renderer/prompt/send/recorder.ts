// Notes in a conversation that start no turn, such as the user's words to a roundtable.

import { generateID } from "#common/identifier.ts"
import { interjectionPart } from "#common/phrases/interjection.ts"
import type { ModelRef } from "#common/records/message.ts"
import type { ConversationRecord } from "#renderer/platform/event/session.ts"
import type { SessionAddress } from "#renderer/prompt/send/post.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"

/** The first status writes the message, and each later one updates it. */
export function createConversationRecord(
  client: ServerSDK["client"],
  session: SessionAddress,
  note: { text: string; agent: string | undefined; model: ModelRef | undefined }
): ConversationRecord {
  const messageID = generateID("message")
  const id = generateID("part")
  let isWritten = false

  return async (status) => {
    const part = { id, ...interjectionPart(note.text, status) }
    const { sessionID } = session
    if (isWritten)
      await client.part.update({ ...session, messageID, partID: id, part: { ...part, sessionID, messageID } })
    else
      await client.session.prompt({
        ...session,
        messageID,
        agent: note.agent,
        model: note.model,
        noReply: true,
        parts: [part]
      })
    isWritten = true
  }
}
