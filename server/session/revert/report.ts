// What the user is told when a revert could not do all that it was asked for.

import { basename } from "node:path"
import { type Kept, type Outcome } from "#server/project/snapshot/snapshot.ts"

export const cutOff = "The revert has not finished, and some files may not be restored. Revert again, or undo it."

export const unrecorded =
  "Some steps ran without a snapshot of the folder. Whatever they changed in its files was left as it is."

/** One sentence for each kind of trouble; none when all went well. */
export const troubleOf = ({ kept, copies }: Outcome) => {
  const files = kept.map(({ file, reason, detail }) => `${basename(file)} (${detail ?? reasons[reason]})`)
  return [
    ...sentence("Some files could not be restored and were left as they are", files),
    ...sentence(
      "Your edits since the revert were saved as",
      copies.map((file) => basename(file))
    )
  ]
}

const sentence = (start: string, items: ReadonlyArray<string>) => {
  const more = items.length > 5 ? ` and ${items.length - 5} more` : ""
  return items.length === 0 ? [] : [`${start}: ${items.slice(0, 5).join(", ")}${more}.`]
}

const reasons: Readonly<Record<Kept["reason"], string>> = {
  lost: "its saved state is gone",
  large: "it is too large for snapshots",
  blocked: "something else is in its place",
  failed: "it can't be written"
}
