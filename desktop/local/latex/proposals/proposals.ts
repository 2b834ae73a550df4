// Stores the agent's proposed edits and the user's decisions. A batch contains the proposals of one request.

import { randomUUID } from "node:crypto"
import type { ReviewPlace } from "#common/latex/locate.ts"
import { type Edit, followEdits } from "#common/latex/place.ts"
import { decodeText } from "#desktop/local/latex/files/kind.ts"
import type { Database } from "#desktop/local/storage/database.ts"

type ProposalStatus = "pending" | "accepted" | "rejected" | "stale" | "withdrawn"

export interface Draft {
  /** Null for a new file with the content `newText`. */
  fileID: string | null
  path: string
  expectedVersion: number | null
  rationale: string
  place: ReviewPlace
  newText: string
}

export interface Proposal extends Draft {
  id: string
  /** Increases with each proposal. */
  sequence: number
  batchID: string
  requestHash: string
  status: ProposalStatus
  isFileTrashed: boolean
}

export type Selection = { batch_id: string } | { edit_ids: readonly string[] }

type Row = Omit<Proposal, "place" | "newText" | "isFileTrashed"> & {
  place: string
  newText: Uint8Array
  fileDeletedAt: string | null
}

const SELECT = `
  SELECT proposal.id, sequence, batch_id AS batchID, request_hash AS requestHash, status, file_id AS fileID,
    coalesce(file.path, new_path) AS path, file.deleted_at AS fileDeletedAt, expected_version AS expectedVersion,
    rationale, place, new_text AS newText
  FROM latex_proposal proposal LEFT JOIN latex_file file ON file.id = file_id
  WHERE proposal.project_id = ?`

export type Proposals = ReturnType<typeof createProposals>

export function createProposals(database: Database) {
  /** Oldest first. */
  const select = (projectID: string, condition: string, ...values: (string | number)[]) =>
    database.all<Row>(`${SELECT} AND ${condition} ORDER BY sequence`, projectID, ...values).map(proposalOf)

  const selected = (projectID: string, selection: Selection) =>
    "batch_id" in selection
      ? select(projectID, "batch_id = ?", selection.batch_id)
      : select(projectID, "proposal.id IN (SELECT value FROM json_each(?))", JSON.stringify(selection.edit_ids))

  return {
    selected,
    all: (projectID: string) => select(projectID, "TRUE"),
    pending: (projectID: string) => select(projectID, "status = 'pending'"),

    add(projectID: string, batch: { batchID: string; requestHash: string }, drafts: readonly Draft[]) {
      database.transaction(() => {
        for (const { path, place, newText, ...draft } of drafts)
          database.run(
            `INSERT INTO latex_proposal (id, project_id, batch_id, request_hash, status, file_id, new_path,
               expected_version, rationale, place, new_text)
             VALUES (:id, :projectID, :batchID, :requestHash, 'pending', :fileID, :newPath,
               :expectedVersion, :rationale, :place, coalesce(:newText, x''))`,
            {
              ...batch,
              ...draft,
              id: randomUUID(),
              projectID,
              newPath: draft.fileID === null ? path : null,
              place: JSON.stringify(place),
              newText: Buffer.from(newText)
            }
          )
      })
      return selected(projectID, { batch_id: batch.batchID })
    },

    resolve(proposals: readonly Proposal[], status: Exclude<ProposalStatus, "pending">) {
      const ids = JSON.stringify(proposals.map(({ id }) => id))
      database.run("UPDATE latex_proposal SET status = ? WHERE id IN (SELECT value FROM json_each(?))", status, ids)
    },

    /** Whether the file has pending proposals. */
    hasPending: (fileID: string) =>
      database.get("SELECT 1 FROM latex_proposal WHERE file_id = ? AND status = 'pending'", fileID) !== undefined,

    /**
     * Moves the pending proposals of a file along with an edit. Must be called before the new text is stored, because
     * it needs the old one.
     */
    movePending(fileID: string, after: string, edits: readonly Edit[]) {
      const pending = database
        .all<{ sequence: number; place: string }>(
          "SELECT sequence, place FROM latex_proposal WHERE file_id = ? AND status = 'pending'",
          fileID
        )
        .map((row) => ({ ...row, place: JSON.parse(row.place) as ReviewPlace }))
      if (pending.length === 0) return
      const file = database.get<{ content: Uint8Array }>("SELECT content FROM latex_file WHERE id = ?", fileID)
      if (!file) return
      for (const [index, place] of followEdits(pending, decodeText(file.content), after, edits).entries())
        database.run(
          "UPDATE latex_proposal SET place = ? WHERE sequence = ?",
          JSON.stringify(place),
          pending[index]!.sequence
        )
    }
  }
}

const proposalOf = ({ place, newText, fileDeletedAt, ...row }: Row): Proposal => ({
  ...row,
  place: JSON.parse(place),
  newText: decodeText(newText),
  isFileTrashed: fileDeletedAt !== null
})
