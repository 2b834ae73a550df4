// Moves the focus to the next decision after one was made by keyboard. The pressed button is disabled meanwhile and may
// disappear, so it loses the focus.

import { createComputed, createEffect, createMemo, on, onCleanup } from "solid-js"
import type { LatexReview } from "#renderer/latex/review/latex-review-controller.ts"

export interface DecisionFocusProps {
  review: LatexReview
  /** Called if no similar button is left. */
  onNoButtonLeft: () => void
}

/** The places where proposals can be decided: the text, and the list below it. */
const PLACES = '[data-component="latex-editor"], [data-component="latex-review-bar"]'

export function keepDecisionFocus(props: DecisionFocusProps) {
  const deciding = createMemo(() => props.review.locked())
  let findNext: (() => HTMLElement | undefined) | undefined
  /** Whether the user has pressed a key or clicked since. If not, the browser has moved the focus. */
  let hasUserActed = false
  const recordInput = () => void (hasUserActed = true)
  for (const kind of ["keydown", "pointerdown"]) {
    addEventListener(kind, recordInput, true)
    onCleanup(() => removeEventListener(kind, recordInput, true))
  }

  // `createComputed` runs before the buttons are rendered again.
  createComputed(
    on(deciding, (deciding) => {
      if (!deciding) return
      findNext = createNextButtonFinder(document.activeElement)
      hasUserActed = false
    })
  )
  createEffect(
    on(deciding, (deciding) => {
      if (deciding) return
      const find = findNext
      findNext = undefined
      // The editor renders its proposals in its own effect.
      queueMicrotask(() => {
        if (!find || (hasUserActed && document.activeElement !== document.body)) return
        const next = find()
        if (next) next.focus()
        else props.onNoButtonLeft()
      })
    })
  )
}

function createNextButtonFinder(pressed: Element | null) {
  const container = pressed?.closest(PLACES)
  if (!container || !pressed?.matches("button:focus-visible")) return undefined
  const similarButtons = () =>
    [...container.querySelectorAll("button")].filter((button) => button.textContent === pressed.textContent)
  const index = similarButtons().findIndex((button) => button === pressed)
  return () => {
    const enabled = container.isConnected ? similarButtons().filter((button) => !button.disabled) : []
    return enabled[index] ?? enabled.at(-1)
  }
}
