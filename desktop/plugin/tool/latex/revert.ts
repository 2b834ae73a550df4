// Takes proposed edits back together with the messages that propose them.

import type { Part } from "#common/records/message.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { readRevertedEdits, setRevertedEdits } from "#desktop/cloud/latex/reverted-edits.ts"
import { proposalsIn, readEdits, withdrawEdits } from "#desktop/plugin/tool/latex/proposed-edits.ts"

/**
 * Hides the edits that the reverted parts propose, and shows those again that are no longer reverted. Adds the files in
 * which the user has accepted some: only their editor can undo these.
 */
export async function followRevert(
  client: QuorvelClient,
  { sessionID, parts }: { sessionID: string; parts: readonly Part[] },
  kept: { papers: readonly string[] }
) {
  const edits = parts.flatMap(proposalsIn)
  await withConversation(client, sessionID, async (conversation) => {
    await setRevertedEdits(client, conversation, edits)
    const accepted = (await readEdits(client, conversation.userID, edits)).filter(({ status }) => status === "accepted")
    kept.papers = [...new Set([...kept.papers, ...accepted.map(({ path }) => String(path))])]
  })
}

/** The next prompt makes a revert final. Edits that the service doesn't withdraw now stay hidden. */
export const withdrawReverted = (client: QuorvelClient, sessionID: string) =>
  withConversation(client, sessionID, async (conversation) => {
    const edits = await readRevertedEdits(client, conversation)
    if (edits.length === 0) return
    await withdrawEdits(client, conversation.userID, edits)
    const states = await readEdits(client, conversation.userID, edits)
    const pendingIDs = new Set(states.filter(({ status }) => status === "pending").map(({ id }) => id))
    const remaining = edits.filter(({ id }) => pendingIDs.has(id))
    await setRevertedEdits(client, conversation, remaining)
  })

/** Never throws: neither an undo nor a prompt fails because of the service. */
async function withConversation(
  client: QuorvelClient,
  sessionID: string,
  work: (conversation: { userID: string; sessionID: string }) => Promise<void>
) {
  const { userID } = await client.status().catch(() => ({ userID: "" }))
  if (!userID) return
  await work({ userID, sessionID }).catch((error: unknown) =>
    console.warn("The proposed edits of reverted messages were not all taken back", error)
  )
}
