// One review: its session, its single element, and the window or tab that contains it.

import { type Accessor, createMemo, createRoot, createSignal, type Owner } from "solid-js"
import { ManuscriptReviewBody } from "#renderer/documents/review/body.tsx"
import { createManuscriptReviewSession } from "#renderer/documents/review/session.ts"
import type { ManuscriptReviewSource, ReviewedDocument } from "#renderer/documents/review/source.ts"

export type ManuscriptReview = ReturnType<typeof createManuscriptReview>

/** The operations on workbench tabs that reviews need. */
export interface ReviewTabs {
  /** Shows the review in a tab of the current conversation and returns the tab's id. */
  openReview(document: ReviewedDocument, title: string): string
  openDocument(document: ReviewedDocument, title: string): void
  /** Returns false if the tab is closed or belongs to another conversation. */
  activate(id: string): boolean
  isOpen(id: string): boolean
  isActive(id: string): boolean
  close(id: string): void
}

interface ReviewOptions {
  owner: Owner | null
  /** One for each tab that shows a document. */
  sources: Accessor<readonly ManuscriptReviewSource[]>
  tabs: ReviewTabs
  /** Whether the workbench's tabs are visible. */
  visible: Accessor<boolean>
}

/** Creates a review in an open floating window. Closing the window keeps its state for the next time. */
export const createManuscriptReview = (opened: ManuscriptReviewSource, { owner, ...options }: ReviewOptions) =>
  createRoot((dispose) => ({ ...makeReview(opened, options), dispose }), owner)

function makeReview(opened: ManuscriptReviewSource, { sources, tabs, visible }: Omit<ReviewOptions, "owner">) {
  const [floating, setFloating] = createSignal(true)
  /** Empty unless the review was last moved to a tab. That tab may be closed by now. */
  const [tabID, setTabID] = createSignal("")
  const source = createMemo(() => {
    const own = sources().filter(({ identity }) => identity === opened.identity)
    return own.find((source) => source.active()) ?? own.at(-1)
  })
  const title = () => (source() ?? opened).title()

  /** The window is visible only while its document's tab is. */
  const isFloating = createMemo(() => visible() && floating() && Boolean(source()?.active()))
  const isInTab = createMemo(() => tabID() !== "" && tabs.isOpen(tabID()))
  const isVisible = () => isFloating() || (visible() && isInTab() && tabs.isActive(tabID()))
  const session = createManuscriptReviewSession({ opened, source, visible: isVisible })

  const content = (
    <div data-component="manuscript-review" tabIndex={-1}>
      <ManuscriptReviewBody session={session} title={title()} expanded={isInTab()} />
    </div>
  )
  const element = createMovingElement(content as HTMLElement)

  function open() {
    element.focusNext()
    if (!isInTab()) setFloating(true)
    else if (!tabs.activate(tabID())) restore()
  }

  function maximize() {
    element.focusNext()
    setFloating(false)
    setTabID(tabs.openReview(opened.document, title()))
  }

  /** Moves the review back to a window over its document, and reopens the document if needed. */
  function restore() {
    const id = tabID()
    element.focusNext()
    setTabID("")
    setFloating(true)
    tabs.openDocument(opened.document, title())
    tabs.close(id)
  }

  return {
    identity: opened.identity,
    session,
    title,
    isFloating,
    tabID,
    open,
    close: () => setFloating(false),
    maximize,
    restore,
    moveTo: element.moveTo
  }
}

/** Restores scroll position and focus of an element when it moves to another parent, which resets both. */
function createMovingElement(element: HTMLElement) {
  let wanted = 0
  /** The scroll position that the current parent allowed, which can be less than `wanted`. */
  let reached = 0
  let isMoving = false
  let wantsFocus = true

  element.addEventListener("scroll", () => {
    if (!isMoving && element.scrollTop !== reached) wanted = reached = element.scrollTop
  })

  function moveTo(place: Element) {
    isMoving = true
    place.append(element)
    // The new parent has no size before the next layout.
    requestAnimationFrame(() => {
      if (element.parentElement !== place) return
      element.scrollTop = wanted
      reached = element.scrollTop
      isMoving = false
      if (wantsFocus) (element.querySelector("textarea") ?? element).focus({ preventScroll: true })
      wantsFocus = false
    })
  }

  return {
    moveTo,
    /** Focuses the element after its next move. Only for moves by the user: others must not steal the focus. */
    focusNext: () => void (wantsFocus = true)
  }
}
