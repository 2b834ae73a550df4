// By keyboard, one decision leads to the next. Its button is disabled meanwhile and may be gone afterwards, so that the
// browser takes the focus from it.

import { createComputed, createEffect, createMemo, on, onCleanup } from "solid-js"
import type { LatexReview } from "#renderer/latex/review/latex-review-controller.ts"

export interface DecisionFocusProps {
  review: LatexReview
  /** Called when no button like the pressed one is left in its place. */
  onFocusLeft: () => void
}

/** Proposals can be decided in the text, and in the list below it. */
const PLACES = '[data-component="latex-editor"], [data-component="latex-review-bar"]'

export function keepDecisionFocus(props: DecisionFocusProps) {
  const deciding = createMemo(() => props.review.locked())
  let findNext: (() => HTMLElement | undefined) | undefined
  /** If not, a focus elsewhere only stands in for the one that the button has lost. */
  let hasMoved = false
  const move = () => void (hasMoved = true)
  for (const kind of ["keydown", "pointerdown"]) {
    addEventListener(kind, move, true)
    onCleanup(() => removeEventListener(kind, move, true))
  }

  // Computed, so that it comes before anything is drawn anew.
  createComputed(
    on(deciding, (deciding) => {
      if (!deciding) return
      findNext = nextOf(document.activeElement)
      hasMoved = false
    })
  )
  createEffect(
    on(deciding, (deciding) => {
      if (deciding) return
      const find = findNext
      findNext = undefined
      // The editor draws its proposals in an effect of its own.
      queueMicrotask(() => {
        if (!find || (hasMoved && document.activeElement !== document.body)) return
        const next = find()
        if (next) next.focus()
        else props.onFocusLeft()
      })
    })
  )
}

function nextOf(pressed: Element | null) {
  const place = pressed?.closest(PLACES)
  if (!place || !pressed?.matches("button:focus-visible")) return undefined
  const alike = () =>
    [...place.querySelectorAll("button")].filter((button) => button.textContent === pressed.textContent)
  const index = alike().findIndex((button) => button === pressed)
  return () => {
    const left = place.isConnected ? alike().filter((button) => !button.disabled) : []
    return left[index] ?? left.at(-1)
  }
}
