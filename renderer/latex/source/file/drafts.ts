// Unsaved text that outlives its tab's controller, as after a failure or a sign-out. It lasts as long as the page.

import type { LatexState } from "../state.ts"

type Draft = Pick<LatexState, "content" | "saved" | "version">

const drafts = new Map<string, Draft>()

/** A draft is either here or in an editor, never in both, so text that is saved or discarded can't come back. */
export function draftsOf(accountID: string | undefined, projectID: string) {
  const keyOf = (path: string) => [accountID ?? "", projectID, path].join("/")
  return {
    keep(path: string, { content, saved, version }: Draft) {
      if (content !== saved) drafts.set(keyOf(path), { content, saved, version })
    },
    take(path: string) {
      const draft = drafts.get(keyOf(path))
      drafts.delete(keyOf(path))
      return draft
    }
  }
}
