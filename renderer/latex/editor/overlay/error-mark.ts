// Marks errors that a regular expression finds in the visible text, and keeps the marks up to date.

import type { Extension } from "@codemirror/state"
import { Decoration, type EditorView, type MatchDecorator, ViewPlugin, type ViewUpdate } from "@codemirror/view"

/** The title says what is wrong. */
export const errorMark = (title: string) => Decoration.mark({ class: "qv-tex-error", attributes: { title } })

export function markMatches(finder: MatchDecorator): Extension {
  const createMarks = (view: EditorView) => {
    const plugin = {
      marks: finder.createDeco(view),
      update: (update: ViewUpdate) => void (plugin.marks = finder.updateDeco(update, plugin.marks))
    }
    return plugin
  }
  return ViewPlugin.define(createMarks, { decorations: ({ marks }) => marks })
}
