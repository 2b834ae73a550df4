// The button above a selection that quotes it in the message box.

import type { EditorState } from "@codemirror/state"
import { type EditorView, showTooltip } from "@codemirror/view"
import { createMemo, createSignal, onCleanup, untrack } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { drawControls } from "#renderer/latex/editor/overlay/controls.ts"
import type { LatexEditorProps, LatexSourceSelection } from "#renderer/latex/editor/props.ts"
import { latexSelectionLimit } from "#renderer/platform/event/handoff.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

const CONTEXT_UNITS = 300

export function latexSelectionChat(props: Pick<LatexEditorProps, "onQuote">) {
  const onQuote = createMemo(() => props.onQuote)

  function quote(view: EditorView) {
    const selection = latexSourceSelection(view.state)
    if (selection && onQuote()?.(selection)) view.dispatch({ selection: { anchor: view.state.selection.main.head } })
  }

  // One function for all selections: the button moves while the user drags, and isn't created again.
  const create = (view: EditorView) => ({
    ...drawControls(view, "div", () => <QuoteButton view={view} onClick={() => quote(view)} />),
    offset: { x: 0, y: 4 }
  })

  // oxlint-disable-next-line solid/reactivity -- evaluated again for each selection
  return showTooltip.compute(["selection", "doc"], (state) => {
    const selection = latexSourceSelection(state)
    return selection && onQuote() ? { pos: selection.from, end: selection.to, above: true, create } : null
  })
}

export function latexSourceSelection({ selection, doc }: EditorState): LatexSourceSelection | undefined {
  const { from, to } = selection.main
  if (selection.ranges.length > 1 || to - from > latexSelectionLimit) return undefined
  const text = doc.sliceString(from, to)
  if (!text.trim()) return undefined
  const surroundingText = doc.sliceString(Math.max(0, from - CONTEXT_UNITS), to + CONTEXT_UNITS)
  // Half a surrogate pair at either end would make the whole prompt invalid for some providers.
  const context = surroundingText.replace(/^\p{Surrogate}|\p{Surrogate}$/gu, "")
  return { from, to, startLine: doc.lineAt(from).number, endLine: doc.lineAt(to - 1).number, text, context }
}

function QuoteButton(props: { view: EditorView; onClick: () => void }) {
  const { t } = useLanguage()
  // The editor keeps its selection when another field takes over the one that the browser draws.
  const hasDrawnSelection = () => props.view.contentDOM.contains(getSelection()?.anchorNode ?? null)
  const [isDrawn, setDrawn] = createSignal(untrack(hasDrawnSelection))
  const update = () => setDrawn(hasDrawnSelection())
  document.addEventListener("selectionchange", update)
  onCleanup(() => document.removeEventListener("selectionchange", update))
  return (
    <IconButton
      class="qv-tex-quote"
      hidden={!isDrawn()}
      icon="comment"
      aria-label={t("quorvel.latex.quoteSelection")}
      title={t("quorvel.latex.quoteSelection")}
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => props.onClick()}
    />
  )
}
