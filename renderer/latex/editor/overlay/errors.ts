// Marks lines with compile errors, until the text changes, and text that an accidental percent sign hides.

import { type Extension, type Range, RangeSet, StateEffect, StateField, type Text } from "@codemirror/state"
import { Decoration, type DecorationSet, EditorView, gutter, GutterMarker, MatchDecorator } from "@codemirror/view"
import { errorMark, markMatches } from "#renderer/latex/editor/overlay/error-mark.ts"
import type { LineError } from "#renderer/latex/editor/props.ts"

interface Errors {
  errors: readonly LineError[]
  /** Used for errors without a message. */
  label: string
}

interface Markers {
  marks: DecorationSet
  gutters: RangeSet<GutterMarker>
}

const NO_MARKERS: Markers = { marks: Decoration.none, gutters: RangeSet.empty }

export const setLatexErrors = StateEffect.define<Errors>()

const latexErrorsField = StateField.define<Markers>({
  create: () => NO_MARKERS,
  update(markers, { docChanged, effects, newDoc }) {
    const newErrors = effects.findLast((effect) => effect.is(setLatexErrors))
    return newErrors ? markErrors(newDoc, newErrors.value) : docChanged ? NO_MARKERS : markers
  },
  provide: (field) => EditorView.decorations.from(field, ({ marks }) => marks)
})

export const latexErrors: Extension = [
  latexErrorsField,
  gutter({ class: "qv-tex-error-gutter", markers: (view) => view.state.field(latexErrorsField).gutters })
]

function markErrors(text: Text, { errors, label }: Errors): Markers {
  const validErrors = errors.filter(({ line }) => Number.isSafeInteger(line) && line >= 1 && line <= text.lines)
  const marks: Range<Decoration>[] = []
  const gutters: Range<GutterMarker>[] = []
  for (const [number, lineErrors] of Map.groupBy(validErrors, ({ line }) => line)) {
    const title = [...new Set(lineErrors.map(({ message }) => message || label))].join("\n")
    const { from, to } = text.line(number)
    marks.push(Decoration.line({ attributes: { "data-compile-error-line": String(number) } }).range(from))
    if (to > from) marks.push(errorMark(title).range(from, to))
    gutters.push(new ErrorMarker(title).range(from))
  }
  return { marks: Decoration.set(marks, true), gutters: RangeSet.of(gutters, true) }
}

class ErrorMarker extends GutterMarker {
  readonly message: string

  constructor(message: string) {
    super()
    this.message = message
  }

  override eq(other: ErrorMarker) {
    return other.message === this.message
  }

  override toDOM() {
    const { message } = this
    return Object.assign(document.createElement("span"), {
      textContent: "!",
      role: "img",
      title: message,
      ariaLabel: message
    })
  }
}

/** Comments rarely start right after a digit, and "%E4" is part of a URL. */
const UNESCAPED_PERCENT = /(?<=^(?:[^%\\]|\\.)*\d)%(?![\dA-F]{2})(?=\s*\S).*/g

/** Marks text that is missing in the PDF because an unescaped percent sign has turned it into a comment. */
export const markUnescapedPercent = (title: string) =>
  markMatches(new MatchDecorator({ regexp: UNESCAPED_PERCENT, decoration: errorMark(title) }))
