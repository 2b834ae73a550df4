// Tells the model what others have changed in a file that it edits. It would go on quoting the text that it has read.

import { crc32 } from "node:zlib"
import { TextDiff } from "effect"
import { describeLines, type FileVersion, type Lines } from "#server/history/known-files.ts"
import { type FileChange, isText } from "#server/tool/file/change.ts"

/** Limits the time for texts that have little in common. */
const maxEdits = 1000

export const hashLines = (text: string) => linesOf(text).map((line) => crc32(line))

const linesOf = (text: string) => text.replace(/\n$/, "").split("\n")

/** Adds the lines that differ from the version that the model knows to its own change. `unread` counts as `before`. */
export function withNewerLines(change: FileChange, known: FileVersion, unread: readonly Lines[]): FileChange {
  const { before, after, quoted } = change
  if (!isText(before) || !isText(after)) return change
  if (known.lineHashes === undefined) return { ...change, newerLines: "unknown" }
  const quotedLines = quoted === undefined ? undefined : new Set(linesOf(quoted).map((line) => line.trim()))
  const isQuoted = (line: string) => quotedLines?.has(line.trim()) ?? true
  const lines = newerLines(known.lineHashes, before.text, after.text, { unread, isQuoted })
  return lines.length === 0 ? change : { ...change, newerLines: lines }
}

interface ModelView {
  readonly unread: readonly Lines[]
  /** Whether the model has quoted all of a line that it replaces. Otherwise it doesn't know what it has kept of it. */
  readonly isQuoted: (line: string) => boolean
}

/** Returns the unread lines that differ from the known version. Those beside deleted ones count too. */
function changedLines(known: readonly number[], before: string, unread: readonly Lines[]): ReadonlySet<number> {
  const changed = new Set<number>()
  const markChanged = (line: number) => {
    if (unread.some(({ first, next = Infinity }) => first <= line && line < next)) changed.add(line)
  }
  let line = 1
  const changes = TextDiff.diff(known, hashLines(before), { maxEdits })
  for (const [index, { _tag, items }] of changes.entries()) {
    if (_tag === "Insert") for (const offset of items.keys()) markChanged(line + offset)
    if (_tag === "Delete" && changes[index + 1]?._tag !== "Insert") [line - 1, line].forEach(markChanged)
    if (_tag !== "Delete") line += items.length
  }
  return changed
}

/** Returns what the edit leaves of the changed lines, as lines of `after`. */
function newerLines(known: readonly number[], before: string, after: string, { unread, isQuoted }: ModelView) {
  const changed = changedLines(known, before, unread)
  const ranges: Lines[] = []
  const addRange = (line: number) => {
    const first = ranges.at(-1)?.next === line ? ranges.pop()!.first : line
    ranges.push({ first, next: line + 1 })
  }
  let [oldLine, newLine] = [1, 1]
  const edits = TextDiff.diff(linesOf(before), linesOf(after), { maxEdits })
  for (const [index, { _tag, items }] of edits.entries()) {
    const following = edits[index + 1]
    const replacements = _tag === "Delete" && following?._tag === "Insert" ? following.items : []
    const found = [...items.keys()].filter(
      (offset) =>
        changed.has(oldLine + offset) && (_tag === "Equal" || (_tag === "Delete" && !isQuoted(items[offset]!)))
    )
    // Where lines were joined or split, what is left of one can be in any of them.
    const isLineByLine = _tag === "Equal" || replacements.length === items.length
    for (const offset of isLineByLine || found.length === 0 ? found : replacements.keys()) addRange(newLine + offset)
    if (_tag !== "Insert") oldLine += items.length
    if (_tag !== "Delete") newLine += items.length
  }
  return ranges
}

export const describeNewerLines = (changes: readonly FileChange[]) =>
  changes
    .map(({ path, newerLines: lines }) => {
      if (lines === undefined) return ""
      const advice =
        lines === "unknown" ? ". Read it again" : `: ${describeLines(lines)} different now. Read that again`
      return `\n\n${path} was also changed by ${others} since you read it${advice} before you rely on it.`
    })
    .join("")

/** Added to the error of an edit that doesn't fit the file: the model may have quoted what others have rewritten. */
export const describeNewerText = (path: string, changed: ReadonlySet<string>) =>
  changed.has(path) ? `\n\n${path} was changed by ${others} since you read it: read it again.` : ""

const others = "the user, another program or a command of yours"
