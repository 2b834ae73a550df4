// What the user is told after a LaTeX source was imported.

import { isRecord } from "#common/json.ts"
import { messageText } from "#common/native/message-text.ts"
import type { UnmetReferences } from "#desktop/cloud/import/latex/source/source.ts"

const LISTED_NAMES = 12

/** Returns what the user should know about the files that compiling may need. */
export function noticesOf({ missing_files: missing = [], outside_references: outside = [] }: UnmetReferences) {
  const inOtherCase = missing.flatMap(({ target, inOtherCase }) => (inOtherCase ? `${target} → ${inOtherCase}` : []))
  const notices = [
    ["cloud.missingFiles", missing.flatMap(({ target, inOtherCase }) => (inOtherCase ? [] : target))],
    ["cloud.otherCase", inOtherCase],
    ["cloud.outsideFiles", outside.map(({ target }) => target)]
  ] as const
  return notices.flatMap(([text, names]) => (names.length > 0 ? messageText(text, { files: listNames(names) }) : []))
}

/** Takes the answer of the service, which can have renamed files whose names aren't possible on every system. */
export function renamingNotice(renamed: unknown) {
  const rows = Array.isArray(renamed) ? renamed.filter(isRecord) : []
  const files = listNames(rows.map(({ from, to }) => `${String(from)} → ${String(to)}`))
  return files && messageText("cloud.renamedFiles", { files })
}

function listNames(names: readonly string[]) {
  const unique = [...new Set(names)]
  const listed = unique.slice(0, LISTED_NAMES).join("、")
  return unique.length > LISTED_NAMES ? `${listed}…` : listed
}
