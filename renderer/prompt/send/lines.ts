// Finds the selected lines of a prompt again when it is sent, because their files may have changed meanwhile.

import type { ContextItemInput } from "#renderer/prompt/state/items.ts"
import { selectionFromLines } from "#renderer/prompt/state/parts.ts"
import { anchorLines, findLines, type LineAnchor, type TextLines } from "#renderer/state/file/anchor.ts"

export interface FoundItem extends ContextItemInput {
  /** The text that the user has selected, if the file no longer contains it. */
  formerText?: string | undefined
}

/** Reads each file once. If the lines are gone, the item is returned without a selection. */
export function findSelectedLines(items: readonly ContextItemInput[], readText: (path: string) => Promise<string>) {
  const texts = new Map<string, Promise<TextLines>>()

  async function read(path: string) {
    try {
      return (await readText(path)).split(/\r?\n/)
    } catch (error) {
      console.warn("Could not look for the selected lines of a file", { path, error })
      return []
    }
  }

  return Promise.all(
    items.map(async (item): Promise<FoundItem> => {
      const { path, anchor, selection } = item
      // Items of earlier versions have only line numbers.
      if (!anchor) return item
      const text = texts.get(path) ?? read(path)
      texts.set(path, text)
      return {
        ...item,
        ...find(anchor, { start: selection?.startLine ?? 1, end: selection?.endLine ?? 1 }, await text)
      }
    })
  )
}

function find(anchor: LineAnchor, last: { start: number; end: number }, text: TextLines) {
  const found = findLines(anchor, last, text)
  const isSame = found && anchorLines(text, found).lines.join("\n") === anchor.lines.join("\n")
  return {
    selection: found && selectionFromLines(found),
    formerText: (anchor.removed ?? (isSame ? undefined : anchor.lines))?.join("\n")
  }
}
