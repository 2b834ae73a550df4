// Takes proposed edits back together with the messages that propose them.

import type { Part } from "#common/records/message.ts"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { readRevertedEdits, writeRevertedEdits } from "#desktop/cloud/latex/reverted-edits.ts"
import { proposalsIn, readEdits, TIMEOUT_MS, withdrawEdits } from "#desktop/plugin/tool/latex/proposed-edits.ts"

interface Revert {
  sessionID: string
  parts: readonly Part[]
  isFirst: boolean
}

/**
 * Hides the edits that the reverted parts propose, and shows those again that are no longer reverted. Adds the files in
 * which the user has accepted some: only their editor can undo these.
 */
export async function followRevert(
  client: QuorvelClient,
  { sessionID, parts, isFirst }: Revert,
  kept: { papers: readonly string[] }
) {
  const edits = parts.flatMap(proposalsIn)
  const earlier = await readRevertedEdits(client, sessionID)
  // Hidden before their states are read, so that none can be accepted unseen.
  await writeRevertedEdits(client, sessionID, [
    // Not withdrawn yet: the service was down, or a shell command has made their revert final.
    ...earlier.filter(({ isFinal }) => isFinal || isFirst).map((edit) => ({ ...edit, isFinal: true })),
    ...edits.map((edit) => ({ ...edit, isFinal: false }))
  ])
  if (edits.length === 0) return
  try {
    const accepted = (await readEdits(client, await callOptions(client), edits)).filter(
      ({ status }) => status === "accepted"
    )
    kept.papers = [...new Set([...kept.papers, ...accepted.map(({ path }) => String(path))])]
  } catch (error) {
    console.warn("It is not known whether the user has accepted edits of reverted messages", error)
  }
}

/** The next prompt makes a revert final. Never throws: edits that the service doesn't withdraw now stay hidden. */
export async function withdrawReverted(client: QuorvelClient, sessionID: string) {
  try {
    const edits = await readRevertedEdits(client, sessionID)
    if (edits.length === 0) return
    const options = await callOptions(client)
    await withdrawEdits(client, options, edits)
    const states = await readEdits(client, options, edits)
    const pendingIDs = new Set(states.filter(({ status }) => status === "pending").map(({ id }) => id))
    const remaining = edits.filter(({ id }) => pendingIDs.has(id))
    await writeRevertedEdits(client, sessionID, remaining)
  } catch (error) {
    console.warn("The proposed edits of reverted messages were not withdrawn", error)
  }
}

const callOptions = async (client: QuorvelClient) => ({
  userID: (await client.status()).userID,
  signal: AbortSignal.timeout(TIMEOUT_MS)
})
