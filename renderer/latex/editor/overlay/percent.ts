// Marks the text that is missing from the PDF because a percent sign stands before it, where a comment begins for TeX.

import type { Extension } from "@codemirror/state"
import { Decoration, type EditorView, MatchDecorator, ViewPlugin, type ViewUpdate } from "@codemirror/view"

/** Nobody begins a comment right behind a number, and "%E4" belongs to an address. */
const LOST = /(?<=^(?:[^%\\]|\\.)*\d)%(?![\dA-F]{2})(?=\s*\S).*/g

export function lostBehindPercent(title: string): Extension {
  const mark = Decoration.mark({ class: "qv-tex-error", attributes: { title } })
  const finder = new MatchDecorator({ regexp: LOST, decoration: mark })
  const createMarks = (view: EditorView) => {
    const plugin = {
      marks: finder.createDeco(view),
      update: (update: ViewUpdate) => void (plugin.marks = finder.updateDeco(update, plugin.marks))
    }
    return plugin
  }
  return ViewPlugin.define(createMarks, { decorations: ({ marks }) => marks })
}
