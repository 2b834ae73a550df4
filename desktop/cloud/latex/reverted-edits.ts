// The proposed edits of reverted messages. They stay with the service, because the revert may be undone, but they no
// longer wait for the user. The next prompt withdraws them.

import { readdir, rm } from "node:fs/promises"
import { join } from "node:path"
import { type JsonRecord, recordOf, textOf } from "#common/json.ts"
import { retryWhileInUse } from "#common/node/file-in-use.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import { keyedPath, readRecord } from "#desktop/cloud/conversation/record.ts"
import { writePrivateJson } from "#desktop/cloud/private-file.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export interface ProposedEdit {
  id: string
  batchID: string
  projectID: string
}

interface RevertedEdit extends ProposedEdit {
  /** The revert can't be undone any more. */
  isFinal: boolean
}

const PREFIX = "latex-reverted"

/** Needs neither a sign-in nor its lock, which a slow request can hold: an undo must not wait for that. */
export const readRevertedEdits = async (cloud: Cloud, sessionID: string) =>
  revertedIn(await readRecord(fileFor(cloud, sessionID)))

/** Must not run twice at once for a session. The server moves its revert point and stores its prompts one by one. */
export async function writeRevertedEdits(cloud: Cloud, sessionID: string, edits: readonly RevertedEdit[]) {
  const file = fileFor(cloud, sessionID)
  if (edits.length > 0) await writePrivateJson(file, { edits })
  else await retryWhileInUse(() => rm(file, { force: true }))
}

/** Removes the edits of reverted messages from the service's list of pending ones. */
export async function hideReverted(cloud: Cloud, pending: unknown) {
  const reverted = await allRevertedEdits(cloud)
  const ids = new Set(reverted.map(({ id }) => id))
  const batches = recordsOf(recordOf(pending)["batches"]).map((batch) => ({
    ...batch,
    actions: recordsOf(batch["actions"]).filter(({ id }) => !ids.has(textOf(id)))
  }))
  return { ...recordOf(pending), batches: batches.filter(({ actions }) => actions.length > 0) }
}

/**
 * Removes them from a choice of edits to decide, and returns undefined if none remains. A page or an agent may have read
 * the list before the revert.
 */
export async function withoutReverted(cloud: Cloud, choice: { batch_id: string } | { edit_ids: string[] }) {
  const reverted = await allRevertedEdits(cloud)
  if ("batch_id" in choice) return reverted.some(({ batchID }) => batchID === choice.batch_id) ? undefined : choice
  const edit_ids = choice.edit_ids.filter((chosen) => !reverted.some(({ id }) => id === chosen))
  return edit_ids.length > 0 ? { edit_ids } : undefined
}

/** Of all sessions, since several can propose edits to one file. */
async function allRevertedEdits({ config: { directory } }: Cloud) {
  const names = (await readdir(directory)).filter((name) => name.startsWith(`${PREFIX}-`) && name.endsWith(".json"))
  return (await Promise.all(names.map((name) => readRecord(join(directory, name))))).flatMap(revertedIn)
}

const fileFor = ({ config }: Cloud, sessionID: string) => `${keyedPath(config.directory, PREFIX, [sessionID])}.json`

const revertedIn = (record: JsonRecord): RevertedEdit[] =>
  recordsOf(record["edits"]).map((edit) => ({ ...editOf(edit), isFinal: edit["isFinal"] === true }))

export const editOf = ({ id, batchID, projectID }: JsonRecord): ProposedEdit => ({
  id: String(id),
  batchID: textOf(batchID),
  projectID: String(projectID)
})
