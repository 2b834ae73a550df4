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
export const createManuscriptReview = (initialSource: ManuscriptReviewSource, { owner, ...options }: ReviewOptions) =>
  createRoot((dispose) => ({ ...makeReview(initialSource, options), dispose }), owner)

function makeReview(initialSource: ManuscriptReviewSource, { sources, tabs, visible }: Omit<ReviewOptions, "owner">) {
  const [isWindowOpen, setWindowOpen] = createSignal(true)
  /** Empty unless the review was last moved to a tab. That tab may be closed by now. */
  const [tabID, setTabID] = createSignal("")
  const source = createMemo(() => {
    const documentSources = sources().filter(({ identity }) => identity === initialSource.identity)
    return documentSources.find((source) => source.active()) ?? documentSources.at(-1)
  })
  const title = () => (source() ?? initialSource).title()

  /** The window is visible only while its document's tab is. */
  const isFloating = createMemo(() => visible() && isWindowOpen() && Boolean(source()?.active()))
  const isInTab = createMemo(() => tabID() !== "" && tabs.isOpen(tabID()))
  const isVisible = () => isFloating() || (visible() && isInTab() && tabs.isActive(tabID()))
  const session = createManuscriptReviewSession({ initialSource, source, visible: isVisible })

  const content = (
    <div data-component="manuscript-review" tabIndex={-1}>
      <ManuscriptReviewBody session={session} title={title()} expanded={isInTab()} />
    </div>
  )
  const element = createMovingElement(content as HTMLElement)

  function open() {
    element.focusNext()
    if (!isInTab()) setWindowOpen(true)
    else if (!tabs.activate(tabID())) restore()
  }

  function maximize() {
    element.focusNext()
    setWindowOpen(false)
    setTabID(tabs.openReview(initialSource.document, title()))
  }

  /** Moves the review back to a window over its document, and reopens the document if needed. */
  function restore() {
    const id = tabID()
    element.focusNext()
    setTabID("")
    setWindowOpen(true)
    tabs.openDocument(initialSource.document, title())
    tabs.close(id)
  }

  return {
    identity: initialSource.identity,
    session,
    title,
    isFloating,
    tabID,
    open,
    close: () => setWindowOpen(false),
    maximize,
    restore,
    moveTo: element.moveTo
  }
}

/** Restores scroll position and focus of an element when it moves to another parent, which resets both. */
function createMovingElement(element: HTMLElement) {
  let savedScrollTop = 0
  /** The scroll position that the current parent allowed, which can be less than `savedScrollTop`. */
  let appliedScrollTop = 0
  let isMoving = false
  let wantsFocus = true

  element.addEventListener("scroll", () => {
    if (!isMoving && element.scrollTop !== appliedScrollTop) savedScrollTop = appliedScrollTop = element.scrollTop
  })

  function moveTo(place: Element) {
    isMoving = true
    place.append(element)
    // The new parent has no size before the next layout.
    requestAnimationFrame(() => {
      if (element.parentElement !== place) return
      element.scrollTop = savedScrollTop
      appliedScrollTop = element.scrollTop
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
