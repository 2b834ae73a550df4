// One review: its session, its one element, and where that stands.

import { type Accessor, createMemo, createRoot, createSignal, type Owner } from "solid-js"
import { ManuscriptReviewBody } from "#renderer/documents/review/body.tsx"
import { createMovingElement } from "#renderer/documents/review/moving.ts"
import { createManuscriptReviewSession } from "#renderer/documents/review/session.ts"
import type { ManuscriptReviewSource, ReviewedDocument } from "#renderer/documents/review/source.ts"

export type ManuscriptReview = ReturnType<typeof createManuscriptReview>

/** What the reviews need of the workbench's tabs. */
export interface ReviewTabs {
  /** Shows the review in a tab of the present conversation, and answers the tab's id. */
  openReview(document: ReviewedDocument, title: string): string
  openDocument(document: ReviewedDocument, title: string): void
  /** False when the tab is closed, or another conversation's. */
  activate(id: string): boolean
  isOpen(id: string): boolean
  isActive(id: string): boolean
  close(id: string): void
}

interface Surroundings {
  owner: Owner | null
  /** Of all documents that a tab shows. */
  sources: Accessor<readonly ManuscriptReviewSource[]>
  tabs: ReviewTabs
  /** The workbench's tabs are on screen. */
  visible: Accessor<boolean>
}

/** Opens in a floating window. Once closed, it keeps everything for the next time. */
export const createManuscriptReview = (opened: ManuscriptReviewSource, { owner, ...around }: Surroundings) =>
  createRoot((dispose) => ({ ...make(opened, around), dispose }), owner)

function make(opened: ManuscriptReviewSource, { sources, tabs, visible }: Omit<Surroundings, "owner">) {
  const [floating, setFloating] = createSignal(true)
  /** Empty unless the review was last put into a tab, which may be closed by now. */
  const [tabID, setTabID] = createSignal("")
  const source = createMemo(() => {
    const own = sources().filter(({ identity }) => identity === opened.identity)
    return own.find((source) => source.active()) ?? own.at(-1)
  })
  const title = () => (source() ?? opened).title()

  /** The window stands over its document, and waits while another tab is shown. */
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

  /** Back over the document, which is opened again if need be. */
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
