// Restores files to their state before some steps, and can undo that.

import { basename } from "node:path"
import { Effect, Schema } from "effect"
import { generateID } from "#common/identifier.ts"
import { REVERT_PHRASES } from "#common/revert-warning.ts"
import type { SessionRevert as RevertRecord } from "#common/session.ts"
import { deleteNeedlessCopies } from "#server/project/snapshot/revert/keep-version.ts"
import type { Kept, Outcome, Patch, Snapshot, SnapshotError } from "#server/project/snapshot/snapshot.ts"
import { excludeReverted, noteReverted } from "#server/session/tool-changes.ts"

/** Some files could not be restored. None of them is damaged. */
export class RevertIncompleteError extends Schema.TaggedError<RevertIncompleteError>()("RevertIncompleteError", {
  message: Schema.String,
  files: Schema.Array(Schema.String)
}) {}

/** What the session's record of a revert says about files. */
type Files = Omit<RevertRecord, "messageID" | "partID">

interface Changes {
  readonly patches: readonly Patch[]
  /** Absolute paths of all files that file tools have written, also where no snapshot could contain them. */
  readonly writtenPaths: readonly string[]
}

/**
 * Reverts the files. Calls `save` with the data for an undo before it changes any of them, so that a revert that
 * crashed halfway can be undone too.
 */
export const revertFiles = Effect.fnUntraced(function* (
  snapshots: Snapshot["Service"],
  { patches, writtenPaths }: Changes,
  save: (files: Files) => Effect.Effect<void>
) {
  const remember = (undo: Patch) =>
    Effect.andThen(
      Effect.promise(() => excludeReverted(undo.files)),
      save({ ...recordOf(undo), warning: REVERT_PHRASES.cutOff })
    )
  const outcome = yield* snapshots
    .revert(patches, remember)
    .pipe(Effect.catch((error) => Effect.succeed({ ...allKept(patches, "lost", error), undo: undefined })))
  yield* Effect.promise(() => noteReverted(outcome.undo?.files ?? []))
  yield* Effect.promise(() => excludeReverted(outcome.copies))
  const recorded = new Set(patches.flatMap(({ files, large = [], beyond = [] }) => [...files, ...large, ...beyond]))
  const beyond = yield* snapshots.beyond([...new Set(writtenPaths)].filter((file) => !recorded.has(file)))
  return {
    ...outcome,
    kept: [...outcome.kept, ...beyond],
    undo: outcome.undo && { ...recordOf(outcome.undo), copies: outcome.copies }
  }
})

/** Whether the server died while it reverted the files. */
export const isCutOff = ({ warning = "" }: Files) => warning.includes(REVERT_PHRASES.cutOff)

/** Undoes a revert. Fails if another try may help. Files that it returns as kept are lost for good. */
export const undoRevert = Effect.fnUntraced(function* (
  snapshots: Snapshot["Service"],
  record: Files | undefined
): Effect.fn.Return<Outcome, RevertIncompleteError> {
  if (record?.snapshot === undefined || !record.files?.length) return nothingReverted
  const undo = { ...record, hash: record.snapshot, files: record.files }
  yield* Effect.promise(() => excludeReverted(undo.files))
  const outcome = yield* Effect.catch(snapshots.restore(undo), (error) =>
    Effect.succeed(allKept([undo], "failed", error))
  )
  yield* Effect.promise(() => noteReverted(undo.files))
  yield* Effect.promise(() => excludeReverted(outcome.copies))
  yield* deleteNeedlessCopies(record.copies)
  return outcome.kept.every(({ reason }) => reason === "lost") ? outcome : yield* incompleteError(outcome)
})

/**
 * What undoing a revert has moved out of the project itself, such as a compiled PDF with new notes in it. It belongs to no
 * message, so the conversation offers it until it is deleted.
 */
export const setBackByUndo = ({ aside: folder, setBack: files }: Outcome) => ({
  id: generateID("part"),
  time: Date.now(),
  folder,
  files
})

export const incompleteError = (outcome: Outcome, warnings = describeProblems(outcome)) =>
  new RevertIncompleteError({ message: warnings.join(" "), files: outcome.kept.map(({ file }) => file) })

const recordOf = ({ hash, ...touched }: Patch) => ({ snapshot: hash, ...touched })

export const nothingReverted: Outcome = { kept: [], copies: [], merged: [], setBack: [] }

const allKept = (patches: readonly Patch[], reason: Kept["reason"], { message }: SnapshotError): Outcome => ({
  ...nothingReverted,
  kept: Array.from(new Set(patches.flatMap(({ files }) => files)), (file) => ({ file, reason, detail: message }))
})

/** Returns a sentence for each kind of problem, or none if everything worked. */
export function describeProblems({ kept, copies, merged }: Outcome) {
  const files = kept.map(({ file, reason, detail }) => `${basename(file)} (${detail ?? REVERT_PHRASES[reason]})`)
  const names = (paths: readonly string[]) => paths.map((file) => basename(file))
  return [
    ...listSentence(REVERT_PHRASES.kept, files),
    ...listSentence(REVERT_PHRASES.merged, names(merged)),
    ...listSentence(REVERT_PHRASES.copies, names(copies))
  ]
}

/** Names LaTeX files that a revert can't restore. Their editors can undo the changes. */
export const describeKeptPapers = (paths: readonly string[]) => listSentence(REVERT_PHRASES.papers, paths)

function listSentence(start: string, items: readonly string[]) {
  const more = items.length > 5 ? ` and ${items.length - 5} more` : ""
  return items.length === 0 ? [] : [`${start}${items.slice(0, 5).join(", ")}${more}.`]
}
