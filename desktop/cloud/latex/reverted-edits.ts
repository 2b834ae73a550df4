// The proposed edits of reverted messages. They stay with the service, because the revert may be undone, but they no
// longer wait for the user. The next prompt withdraws them.

import { readdir } from "node:fs/promises"
import { join } from "node:path"
import { recordOf, textOf } from "#common/json.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import { type Conversation, conversationRecord, readRecord } from "#desktop/cloud/conversation/record.ts"
import { locked } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export interface ProposedEdit {
  id: string
  batchID: string
  projectID: string
}

const KIND = "latex-reverted"

/** Replaces the conversation's earlier ones. */
export function setRevertedEdits(cloud: Cloud, conversation: Conversation, edits: readonly ProposedEdit[]) {
  const record = conversationRecord(cloud, KIND, conversation)
  return locked(cloud, () => (edits.length > 0 ? record.write({ edits }) : record.remove()))
}

export const readRevertedEdits = async (cloud: Cloud, conversation: Conversation) =>
  editsIn(await conversationRecord(cloud, KIND, conversation).read())

/** Returns the ids of the edits and of their batches, from all conversations: several can propose edits to one file. */
export async function revertedIDs({ config: { directory } }: Cloud): Promise<ReadonlySet<string>> {
  const names = (await readdir(directory)).filter((name) => name.startsWith(`${KIND}-`) && name.endsWith(".json"))
  const records = await Promise.all(names.map((name) => readRecord(join(directory, name))))
  return new Set(records.flatMap(editsIn).flatMap(({ id, batchID }) => [id, batchID]))
}

/** Removes the edits of reverted messages from the service's list of pending ones. */
export async function withoutRevertedEdits(cloud: Cloud, pending: unknown) {
  const ids = await revertedIDs(cloud)
  const batches = recordsOf(recordOf(pending)["batches"])
  return { ...recordOf(pending), batches: batches.filter(({ batch_id }) => !ids.has(textOf(batch_id))) }
}

export const editsIn = (record: Record<string, unknown>): ProposedEdit[] =>
  recordsOf(record["edits"]).map(({ id, batchID, projectID }) => ({
    id: String(id),
    batchID: textOf(batchID),
    projectID: String(projectID)
  }))
