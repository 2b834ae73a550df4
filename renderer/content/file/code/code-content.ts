// Holds what the code view shows. The DOM has only the rows near the view, so questions about lines are answered here.

import type { FileContents, FileDiffMetadata } from "@pierre/diffs"
import { createMemo } from "solid-js"
import { unwrap } from "solid-js/store"
import { fileDiffFromTexts } from "#renderer/content/diff/patch.ts"
import type { FileProps, FileText, LinePlace } from "#renderer/content/file/props.ts"
import { languageOfFile } from "#renderer/content/highlight/languages.ts"
import type { SelectionSide } from "#renderer/state/file/selection.ts"

export type Content = FileContents | FileDiffMetadata

export interface Line extends LinePlace {
  text: string
}

/** Returns the same object while the texts are equal, so that an equal prop causes no redraw. */
export function createContent(props: FileProps) {
  const file = createStableFile(() => props.file)
  const before = createStableFile(() => props.before)
  const after = createStableFile(() => props.after)
  const content = createMemo((): Content => {
    if (props.mode === "text") return file()
    return (
      unwrap(props.fileDiff) ?? fileDiffFromTexts(after().name || before().name, before().contents, after().contents)
    )
  })
  return content
}

/** Yields the lines in display order. An unchanged line of a diff comes once, as a line of the new file. */
export function* linesOf(content: Content, split: boolean): Generator<Line> {
  if (!("hunks" in content)) {
    for (const [index, text] of content.contents.split(/\r?\n/).entries()) yield { lineNumber: index + 1, text }
    return
  }
  const linesIn = (side: SelectionSide, from: number, to: number, firstNumber = from + 1) =>
    (side === "additions" ? content.additionLines : content.deletionLines)
      .slice(from, to)
      .map((text, offset) => ({ side, lineNumber: firstNumber + offset, text }))
  let next = 0
  for (const hunk of content.hunks) {
    for (const block of hunk.hunkContent) {
      const { additionLineIndex: newAt, deletionLineIndex: oldAt } = block
      const [newCount, oldCount] = block.type === "context" ? [block.lines, 0] : [block.additions, block.deletions]
      if (!content.isPartial) yield* linesIn("additions", next, newAt)
      const removed = linesIn("deletions", oldAt, oldAt + oldCount, hunk.deletionStart + oldAt - hunk.deletionLineIndex)
      const added = linesIn("additions", newAt, newAt + newCount, hunk.additionStart + newAt - hunk.additionLineIndex)
      yield* split ? sideBySide(removed, added) : [...removed, ...added]
      next = Math.max(next, newAt + newCount)
    }
  }
  if (!content.isPartial) yield* linesIn("additions", next, Infinity)
}

export function diffHasLine(diff: FileDiffMetadata, { lineNumber, side }: LinePlace) {
  const kind = side === "deletions" ? "deletion" : "addition"
  if (!diff.isPartial) return lineNumber >= 1 && lineNumber <= diff[`${kind}Lines`].length
  return diff.hunks.some(
    (hunk) => lineNumber >= hunk[`${kind}Start`] && lineNumber < hunk[`${kind}Start`] + hunk[`${kind}Count`]
  )
}

function createStableFile(fileText: () => FileText | undefined) {
  const file = createMemo(
    (): FileContents => {
      const { name = "", contents = "", cacheKey } = fileText() ?? {}
      // The name decides the language, so equal texts under two names need two cache entries.
      const cacheOption = cacheKey && { cacheKey: `${name}:${contents.length}:${cacheKey}` }
      return { name, contents, lang: languageOfFile(name), ...cacheOption }
    },
    undefined,
    { equals: (a, b) => a.name === b.name && a.contents === b.contents }
  )
  return file
}

const sideBySide = (left: Line[], right: Line[]) =>
  (left.length > right.length ? left : right).flatMap((_, row) => [left[row] ?? [], right[row] ?? []].flat())
