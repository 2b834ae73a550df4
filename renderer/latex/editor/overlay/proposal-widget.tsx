// The widget after the text that a proposal replaces: the new text, and buttons to accept or reject it.

import { type EditorView, WidgetType } from "@codemirror/view"
import { Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { ControlHint } from "#renderer/kit/popup/control-hint.tsx"
import { drawControls } from "#renderer/latex/editor/overlay/controls.ts"
import type { LatexEditorProps } from "#renderer/latex/editor/props.ts"
import type { LatexPendingEdit } from "#renderer/latex/review/records.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export interface LatexReviewOptions {
  actions: readonly LatexPendingEdit[]
  readonly: boolean
  busy: boolean
  focusID: string
  onReview: LatexEditorProps["onReview"]
}

interface ProposalProps extends Pick<LatexReviewOptions, "onReview"> {
  action: LatexPendingEdit
  conflict: boolean
  focused: boolean
  locked: boolean
}

/** Keyed by element, because CodeMirror reuses the element of an equal widget. */
const disposers = new WeakMap<HTMLElement, () => void>()

export class LatexReviewWidget extends WidgetType {
  readonly proposal: ProposalProps

  constructor(action: LatexPendingEdit, { focusID, readonly, busy, onReview }: LatexReviewOptions, conflict: boolean) {
    super()
    // These values are fixed once the widget exists, so a new focus or lock reaches the screen
    // only through another widget that eq finds different.
    this.proposal = { action, conflict, focused: action.id === focusID, locked: readonly || busy, onReview }
  }

  /**
   * CodeMirror can't see the breaks in the drawn text by itself. "a\nb" splits into two parts and
   * gives 1, and an empty text gives 0.
   */
  override get lineBreaks() {
    return this.proposal.action.newText.split("\n").length - 1
  }

  /**
   * Callbacks aren't compared, so a reused element keeps the onReview of the widget that drew it.
   * That callback must stay usable as long as the element is shown.
   */
  override eq({ proposal: other }: LatexReviewWidget) {
    const { action, conflict, focused, locked } = this.proposal
    // Saving updates the positions in the list. They don't change the widget, so they are not compared.
    const isSame = (["id", "newText", "rationale"] as const).every((name) => action[name] === other.action[name])
    return isSame && conflict === other.conflict && focused === other.focused && locked === other.locked
  }

  override toDOM(view: EditorView) {
    const onReview: ProposalProps["onReview"] = (editID, decision) => {
      // After a decision by keyboard, the cursor moves to this place. With the mouse it stays where it is.
      if (dom.contains(document.activeElement)) view.dispatch({ selection: { anchor: view.posAtDOM(dom) } })
      // Comes after the dispatch, since posAtDOM needs the element to be in the editor still, and
      // a decision can remove it.
      this.proposal.onReview?.(editID, decision)
    }
    const { dom, destroy } = drawControls(view, "span", () => <Proposal {...this.proposal} onReview={onReview} />)
    dom.className = "qv-tex-proposal"
    dom.dataset["reviewId"] = this.proposal.action.id
    dom.ariaCurrent = this.proposal.focused ? "true" : null
    dom.toggleAttribute("data-conflict", this.proposal.conflict)
    disposers.set(dom, destroy)
    return dom
  }

  override destroy(dom: HTMLElement) {
    disposers.get(dom)?.()
  }
}

function Proposal(props: ProposalProps) {
  const { t } = useLanguage()
  // A conflict outranks the focus, so a focused proposal in conflict is labelled as a conflict.
  const label = () =>
    t(
      props.conflict
        ? "quorvel.review.conflict"
        : props.focused
          ? "quorvel.review.current"
          : "quorvel.review.suggestion"
    )
  const hint = () =>
    props.conflict ? t("quorvel.review.conflictHint") : props.action.rationale || t("quorvel.review.suggestion")
  // A pure deletion has no new text and shows only the controls. A conflict blocks accepting but
  // not rejecting, while a lock blocks both.
  return (
    <>
      <Show when={props.action.newText}>
        <ins>{props.action.newText}</ins>
      </Show>
      <span data-component="latex-proposal-controls" role="group" onMouseDown={(event) => event.preventDefault()}>
        <ControlHint value={hint()}>
          <Show when={props.conflict}>
            <Icon name="info" size="small" />
          </Show>
          {label()}
        </ControlHint>
        <Button
          variant="ghost-accent"
          size="compact"
          icon="check"
          disabled={props.locked || props.conflict}
          onClick={() => props.onReview?.(props.action.id, "accept")}
        >
          {t("quorvel.workspace.accept")}
        </Button>
        <Button
          variant="ghost"
          size="compact"
          icon="close"
          disabled={props.locked}
          onClick={() => props.onReview?.(props.action.id, "reject")}
        >
          {t("quorvel.workspace.reject")}
        </Button>
      </span>
    </>
  )
}
