// Marks the characters that LaTeX can't read, because the file is in an old encoding that lacks them.

import type { Extension } from "@codemirror/state"
import { MatchDecorator } from "@codemirror/view"
import { isLackingCharacter, withoutComment } from "#common/latex/source-encoding.ts"
import { errorMark, markMatches } from "#renderer/latex/editor/overlay/error-mark.ts"

const LINE = /^.+/gs

export function markLackingCharacters(encoding: string, titleOf: (character: string) => string): Extension {
  const finder = new MatchDecorator({
    regexp: LINE,
    decorate(add, from, _, [line]) {
      let position = from
      for (const character of withoutComment(line)) {
        const end = position + character.length
        if (isLackingCharacter(encoding, character)) add(position, end, errorMark(titleOf(character)))
        position = end
      }
    }
  })
  return markMatches(finder)
}
