// Validates the service's list of proposed edits and its answers to decisions, and converts them.

import { isRecord, listOf, recordOf } from "#common/json.ts"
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
  compileMainFile: string | undefined
}

export const createsFile = (edit: LatexPendingEdit) => edit.kind === "create_latex_file"

export function latexPendingBatches(value: unknown): LatexPendingBatch[] {
  const seen = new Set<string>()
  return rows(recordOf(value)["batches"]).flatMap((row) => {
    const batch = { id: text(row["batch_id"]), rationale: text(row["rationale"]) }
    const actions = rows(row["actions"]).flatMap((action) => {
      const edit = pendingEdit(action, batch)
      if (!edit || seen.has(edit.id)) return []
      seen.add(edit.id)
      return [edit]
    })
    return actions.length > 0 ? [{ ...batch, actions: sortByPosition(actions) }] : []
  })
}

/** Sorts a batch by position: an agent starts with the most important edit, but the user reviews from top to bottom. */
function sortByPosition(edits: readonly LatexPendingEdit[]) {
  const paths = [...new Set(edits.map(({ path }) => path))]
  return edits.toSorted((a, b) => paths.indexOf(a.path) - paths.indexOf(b.path) || a.start - b.start)
}

export function latexReviewResult(value: unknown): LatexReviewOutcome {
  const outcome = recordOf(value)
  return {
    accepted: texts(outcome["accepted"]),
    rejected: texts(outcome["rejected"]),
    errors: texts(outcome["errors"]),
    stale: rows(outcome["stale"]).map(({ id, reason }) => ({ id: text(id), reason: text(reason) })),
    files: rows(outcome["files"]).flatMap(({ path, content, version, collab }) =>
      typeof path === "string" && typeof content === "string" && isVersion(version)
        ? [{ path, content, version, collab: text(collab) }]
        : []
    ),
    compileAfterApply: outcome["compile_after_apply"] === true,
    compileMainFile: text(outcome["compile_main_file"]) || undefined
  }
}

function pendingEdit(
  action: Record<string, unknown>,
  batch: { id: string; rationale: string }
): LatexPendingEdit | undefined {
  const { kind, applied, status } = action
  const id = text(action["id"]) || text(action["pending_edit_id"])
  const path = text(action["latex_file_path"])
  if (!id || !path || applied === true || (status && status !== "pending")) return undefined
  if (kind !== "replace_latex_range" && kind !== "create_latex_file") return undefined
  return {
    id,
    batchID: batch.id,
    path,
    kind,
    start: number(action["start"]) ?? -1,
    end: number(action["end"]) ?? -1,
    oldText: text(action["old_text"]),
    newText: text(action[kind === "create_latex_file" ? "content" : "new_text"]),
    anchorBefore: text(action["anchor_before"]),
    anchorAfter: text(action["anchor_after"]),
    expectedVersion: number(action["expected_version"]),
    rationale: text(action["rationale"]) || batch.rationale
  }
}

const rows = (value: unknown) => listOf(value).filter(isRecord)
const texts = (value: unknown) => listOf(value).filter((item) => typeof item === "string")
const text = (value: unknown) => (typeof value === "string" ? value : "")
const number = (value: unknown) => (typeof value === "number" ? value : undefined)
const isVersion = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0
