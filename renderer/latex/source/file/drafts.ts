// Unsaved text that outlives its tab's controller: after a failure, a sign-out, or when the window is closed.

import { isRecord } from "#common/json.ts"
import { readLocal, removeLocal, writeLocal } from "#renderer/platform/storage/local.ts"
import type { LatexState } from "../state.ts"
import { versionIn } from "./record.ts"

type Draft = Pick<LatexState, "content" | "saved" | "version">

const PREFIX = "quorvel.latex.draft."

/** A draft is either here or in an editor, never in both, so text that is saved or discarded can't come back. */
export function draftsOf(accountID: string | undefined, projectID: string) {
  const keyOf = (path: string) => PREFIX + [accountID ?? "", projectID, path].join("/")
  return {
    keep(path: string, { content, saved, version }: Draft) {
      if (content !== saved) writeLocal(keyOf(path), { content, saved, version })
    },
    take(path: string) {
      const stored = readLocal(keyOf(path))
      removeLocal(keyOf(path))
      return isDraft(stored) ? stored : undefined
    }
  }
}

const isDraft = (value: unknown): value is Draft =>
  isRecord(value) && typeof value["content"] === "string" && typeof value["saved"] === "string" && versionIn(value) > 0
