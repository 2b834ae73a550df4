// The files of a revert: they go back to what they were before some steps, and can be brought back.

import { basename } from "node:path"
import { Effect, Schema } from "effect"
import { REVERT_PHRASES } from "#common/revert-warning.ts"
import type { SessionRevert as RevertRecord } from "#common/session.ts"
import type { Kept, Outcome, Patch, Snapshot, SnapshotError } from "#server/project/snapshot/snapshot.ts"

export const { cutOff, unrecorded } = REVERT_PHRASES

/** Some files are not in the state that was asked for. None of them is damaged. */
export class RevertIncompleteError extends Schema.TaggedError<RevertIncompleteError>()("RevertIncompleteError", {
  message: Schema.String,
  files: Schema.Array(Schema.String)
}) {}

/** What the session's record says of the files. */
type Files = Omit<RevertRecord, "messageID" | "partID">

/** Before a file is touched, `save` gets the way back, so that a crash in the middle can be taken back too. */
export const takeBack = Effect.fnUntraced(function* (
  snapshots: Snapshot["Service"],
  patches: readonly Patch[],
  save: (files: Files) => Effect.Effect<void>
) {
  const outcome = yield* snapshots
    .revert(patches, (undo) => save({ ...recordOf(undo), warning: cutOff }))
    .pipe(Effect.catch((error) => Effect.succeed({ ...allKept(patches, "lost", error), undo: undefined })))
  return { ...outcome, undo: outcome.undo && recordOf(outcome.undo) }
})

/** Fails while another try may help; the files that it gives as kept are lost for good. */
export const bringBack = Effect.fnUntraced(function* (
  snapshots: Snapshot["Service"],
  record: Files | undefined
): Effect.fn.Return<Outcome, RevertIncompleteError> {
  if (record?.snapshot === undefined || !record.files?.length) return { kept: [], copies: [] }
  const undo = { ...record, hash: record.snapshot, files: record.files }
  const outcome = yield* Effect.catch(snapshots.restore(undo), (error) =>
    Effect.succeed(allKept([undo], "failed", error))
  )
  return outcome.kept.every(({ reason }) => reason === "lost") ? outcome : yield* incomplete(outcome)
})

export const incomplete = (outcome: Outcome, trouble = troubleOf(outcome)) =>
  new RevertIncompleteError({ message: trouble.join(" "), files: outcome.kept.map(({ file }) => file) })

const recordOf = ({ hash, ...touched }: Patch) => ({ snapshot: hash, ...touched })

const allKept = (patches: readonly Patch[], reason: Kept["reason"], { message }: SnapshotError): Outcome => ({
  kept: Array.from(new Set(patches.flatMap(({ files }) => files)), (file) => ({ file, reason, detail: message })),
  copies: []
})

/** One sentence for each kind of trouble; none when all went well. */
export function troubleOf({ kept, copies }: Outcome) {
  const files = kept.map(({ file, reason, detail }) => `${basename(file)} (${detail ?? REVERT_PHRASES[reason]})`)
  const saved = copies.map((file) => basename(file))
  return [...sentence(REVERT_PHRASES.kept, files), ...sentence(REVERT_PHRASES.copies, saved)]
}

/** Their editors can undo it. */
export const papersLeft = (paths: readonly string[]) => sentence(REVERT_PHRASES.papers, paths)

function sentence(start: string, items: readonly string[]) {
  const more = items.length > 5 ? ` and ${items.length - 5} more` : ""
  return items.length === 0 ? [] : [`${start}${items.slice(0, 5).join(", ")}${more}.`]
}
