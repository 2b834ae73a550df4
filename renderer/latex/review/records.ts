// Validates the service's list of proposed edits and its answers to decisions, and converts them.

import { isRecord, listOf, recordOf, textOf } from "#common/json.ts"
import type { ReviewPlace } from "#common/latex/locate.ts"

/** The pause in typing after which the proposals are located in the new text. */
export const RELOCATE_AFTER_MS = 150

export interface LatexPendingEdit extends ReviewPlace {
  id: string
  batchID: string
  path: string
  kind: "replace_latex_range" | "create_latex_file"
  /** For a new file, its whole content. */
  newText: string
  /**
   * A number passes unchecked here, unlike the versions in an outcome's files.
   */
  expectedVersion: number | undefined
  rationale: string
}

export interface LatexPendingBatch {
  id: string
  rationale: string
  /** Never empty. */
  actions: readonly LatexPendingEdit[]
}

export interface LatexReviewOutcome {
  accepted: string[]
  rejected: string[]
  /** The service's errors, and "sync" if an open editor has not applied the outcome. */
  errors: string[]
  stale: { id: string; reason: string }[]
  files: { path: string; content: string; version: number; collab: string }[]
  compileAfterApply: boolean
  /**
   * Also `undefined` if the service sends an empty name.
   */
  compileMainFile: string | undefined
}

export const createsFile = (edit: LatexPendingEdit) => edit.kind === "create_latex_file"

export function latexPendingBatches(value: unknown): LatexPendingBatch[] {
  // The set is shared by the batches, so an ID that comes back in a later batch is dropped there
  // and the first entry is kept. An ID is added only once its entry has passed parsing, so a
  // decided entry doesn't hide a pending one with the same ID.
  const seen = new Set<string>()
  return rowsOf(recordOf(value)["batches"]).flatMap((row) => {
    const batch = { id: textOf(row["batch_id"]), rationale: textOf(row["rationale"]) }
    const actions = rowsOf(row["actions"]).flatMap((action) => {
      const edit = parsePendingEdit(action, batch)
      if (!edit || seen.has(edit.id)) return []
      seen.add(edit.id)
      return [edit]
    })
    // A batch left without actions is dropped, which keeps `actions` from being empty.
    return actions.length > 0 ? [{ ...batch, actions: sortByPosition(actions) }] : []
  })
}

/** Sorts a batch by position: an agent starts with the most important edit, but the user reviews from top to bottom. */
function sortByPosition(edits: readonly LatexPendingEdit[]) {
  // Files keep the order in which the service first names them.
  const paths = [...new Set(edits.map(({ path }) => path))]
  // The file is compared before the start. With starts 9 and 1 in main.tex and a new file listed
  // between them, the order becomes 1, 9, new file: its start of -1 doesn't move it ahead. Within
  // one file, an edit without a start has -1 and comes first.
  return edits.toSorted((a, b) => paths.indexOf(a.path) - paths.indexOf(b.path) || a.start - b.start)
}

export function latexReviewResult(value: unknown): LatexReviewOutcome {
  const outcome = recordOf(value)
  return {
    accepted: textsOf(outcome["accepted"]),
    rejected: textsOf(outcome["rejected"]),
    errors: textsOf(outcome["errors"]),
    stale: rowsOf(outcome["stale"]).map(({ id, reason }) => ({ id: textOf(id), reason: textOf(reason) })),
    files: rowsOf(outcome["files"]).flatMap(({ path, content, version, collab }) =>
      typeof path === "string" && typeof content === "string" && isVersion(version)
        ? [{ path, content, version, collab: textOf(collab) }]
        : []
    ),
    compileAfterApply: outcome["compile_after_apply"] === true,
    compileMainFile: textOf(outcome["compile_main_file"]) || undefined
  }
}

function parsePendingEdit(
  action: Record<string, unknown>,
  batch: { id: string; rationale: string }
): LatexPendingEdit | undefined {
  const { kind, applied, status } = action
  const id = textOf(action["id"]) || textOf(action["pending_edit_id"])
  const path = textOf(action["latex_file_path"])
  // A missing status counts as pending. Another value, such as "stale", drops the entry, and so
  // does `applied`, whatever the status says.
  if (!id || !path || applied === true || (status && status !== "pending")) return undefined
  if (kind !== "replace_latex_range" && kind !== "create_latex_file") return undefined
  return {
    id,
    batchID: batch.id,
    path,
    kind,
    start: numberOf(action["start"]) ?? -1,
    end: numberOf(action["end"]) ?? -1,
    oldText: textOf(action["old_text"]),
    newText: textOf(action[kind === "create_latex_file" ? "content" : "new_text"]),
    anchorBefore: textOf(action["anchor_before"]),
    anchorAfter: textOf(action["anchor_after"]),
    expectedVersion: numberOf(action["expected_version"]),
    rationale: textOf(action["rationale"]) || batch.rationale
  }
}

/**
 * An entry such as null is dropped here, because `latexReviewResult` destructures the rows and
 * would throw on it.
 */
const rowsOf = (value: unknown) => listOf(value).filter(isRecord)
const textsOf = (value: unknown) => listOf(value).filter((item) => typeof item === "string")
const numberOf = (value: unknown) => (typeof value === "number" ? value : undefined)
/**
 * Zero, fractions and numbers too large to be exact are refused, and `latexReviewResult` then
 * leaves the whole file out.
 */
const isVersion = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0
