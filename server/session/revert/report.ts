// What the user is told when a revert could not do all that it was asked for.

import { basename } from "node:path"
import { REVERT_PHRASES } from "#common/revert-warning.ts"
import type { Outcome } from "#server/project/snapshot/snapshot.ts"

export const { cutOff, unrecorded } = REVERT_PHRASES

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
