// Parses the patch of a permission request into lines for display.

export interface ChangeLine {
  kind: "file" | "gap" | "added" | "removed" | "same"
  text: string
  /** The range that differs from the matching removed or added line. */
  changedRange?: { start: number; end: number }
}

/** Returns the lines of a patch without its headers. File names are included only if there are several files. */
export function changeLines(patch: unknown) {
  if (typeof patch !== "string") return []
  const lines: ChangeLine[] = []
  let isInHunk = false
  for (const line of patch.split(/\r?\n/)) {
    const file = /^Index: (.*)/.exec(line)?.[1]
    const kind = isInHunk && KINDS_BY_MARK[line.charAt(0)]
    if (file) lines.push({ kind: "file", text: file })
    else if (kind) lines.push({ kind, text: line.slice(1) })
    else if (isInHunk && line.startsWith("@@")) lines.push({ kind: "gap", text: "⋯" })
    isInHunk = !file && (isInHunk || line.startsWith("@@"))
  }
  markDifferences(lines)
  const changes = lines.filter(({ kind }) => kind !== "file")
  return lines.length - changes.length > 1 ? lines : changes
}

/** Marks the changed part inside each line, because in a paper a whole paragraph is often one line. */
function markDifferences(lines: readonly ChangeLine[]) {
  const kinds = lines.map(({ kind }) => (kind === "removed" ? "-" : kind === "added" ? "+" : " ")).join("")
  for (const { 0: run, index } of kinds.matchAll(/-+\++/g)) {
    const count = run.indexOf("+")
    if (run.length !== 2 * count) continue
    for (let at = index; at < index + count; at++) markPair(lines[at]!, lines[at + count]!)
  }
}

function markPair(removed: ChangeLine, added: ChangeLine) {
  const oldCharacters = Array.from(removed.text)
  const newCharacters = Array.from(added.text)
  const head = sharedStart(oldCharacters, newCharacters)
  const tail = sharedStart(oldCharacters.slice(head.length).reverse(), newCharacters.slice(head.length).reverse())
  const startLength = head.join("").length
  const endLength = tail.join("").length
  if (startLength + endLength > 0)
    for (const line of [removed, added]) line.changedRange = { start: startLength, end: line.text.length - endLength }
}

function sharedStart(a: readonly string[], b: readonly string[]) {
  const end = a.findIndex((character, index) => character !== b[index])
  return end < 0 ? a : a.slice(0, end)
}

const KINDS_BY_MARK: Record<string, ChangeLine["kind"]> = { "+": "added", "-": "removed", " ": "same" }
