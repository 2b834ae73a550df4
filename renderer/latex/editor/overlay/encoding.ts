// Marks the characters that LaTeX can't read, because the file is in an old encoding that lacks them.

import type { Extension } from "@codemirror/state"
import { Decoration, type EditorView, MatchDecorator, ViewPlugin, type ViewUpdate } from "@codemirror/view"
import { isLackingCharacter } from "#common/latex/source-encoding.ts"

/** The part of a line before a comment. */
const CODE = /^(?:[^%\\]|\\.?)+/gu

export function markLackingCharacters(encoding: string, titleOf: (character: string) => string): Extension {
  const finder = new MatchDecorator({
    regexp: CODE,
    decorate(add, from, _, [code]) {
      let position = from
      for (const character of code) {
        const end = position + character.length
        if (isLackingCharacter(encoding, character)) add(position, end, markWith(titleOf(character)))
        position = end
      }
    }
  })
  const createMarks = (view: EditorView) => {
    const plugin = {
      marks: finder.createDeco(view),
      update: (update: ViewUpdate) => void (plugin.marks = finder.updateDeco(update, plugin.marks))
    }
    return plugin
  }
  return ViewPlugin.define(createMarks, { decorations: ({ marks }) => marks })
}

const markWith = (title: string) => Decoration.mark({ class: "qv-tex-error", attributes: { title } })
