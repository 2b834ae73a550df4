// Converts the revert point of a conversation. The pages name the first prompt to hide, a second-generation server the
// last message to keep.

import type { SessionInfoV2 } from "#common/records/v2/session.ts"
import type { WireMessage } from "#common/records/v2/wire.ts"
import type { SecondClient } from "#renderer/sync/server/api/second-client.ts"

type Conversations = Pick<SecondClient["session"], "messages">
interface MessageAddress {
  readonly sessionID: string
  readonly messageID: string
}

/** Returns the message before a prompt. The first prompt of a conversation can't be reverted, only what follows it. */
export const lastKeptMessage = async (api: Conversations, prompt: MessageAddress) =>
  (await findNeighbours(api, prompt)).before?.id ?? prompt.messageID

/** Returns the session with the revert point of the pages. */
export async function withFirstHiddenPrompt(api: Conversations, session: SessionInfoV2): Promise<SessionInfoV2> {
  const { id: sessionID, revert } = session
  if (revert === undefined) return session
  const { after } = await findNeighbours(api, { sessionID, messageID: revert.messageID })
  return after?.type === "user" ? { ...session, revert: { ...revert, messageID: after.id } } : session
}

/** Reads the conversation from its end, since reverts are rarely far from it. */
async function findNeighbours(api: Conversations, { sessionID, messageID }: MessageAddress) {
  const readPage = async (cursor: string | undefined) =>
    (await api.messages({ sessionID, limit: 100, ...(cursor ? { cursor } : { order: "desc" }) })).data
  const newestFirst: WireMessage[] = []
  let next: string | undefined
  while (true) {
    const page = await readPage(next)
    newestFirst.push(...page.data)
    const index = newestFirst.findIndex(({ id }) => id === messageID)
    const before = index < 0 ? undefined : newestFirst[index + 1]
    next = page.cursor?.next
    if (before !== undefined || page.data.length === 0 || !next) return { before, after: newestFirst[index - 1] }
  }
}
