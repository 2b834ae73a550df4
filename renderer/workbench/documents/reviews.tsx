/*
 * Lets manuscript reviews open, find and close workbench tabs through a small set of functions
 * over the workspace.
 */
import type { ParentProps } from "solid-js"
import { ManuscriptReviewProvider } from "#renderer/documents/review/registry.tsx"
import type { ReviewTabs } from "#renderer/documents/review/review.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

/** Connects the manuscript reviews with the workbench's tabs. Wraps the tabs of all conversations. */
export function ManuscriptReviews(props: ParentProps<{ visible: boolean }>) {
  const { workspace } = useShell()
  const tabs: ReviewTabs = {
    openReview(document, title) {
      const id = workspace.open({ ...document, title, manuscriptReview: true })
      // The tab must exist before it can be patched, as `open` returns the id.
      workspace.patch(id, { loading: false })
      return id
    },
    openDocument: (document, title) => void workspace.open({ ...document, title }),
    activate(id) {
      // `isOpen` searches all tabs, but this only the visible ones. An open tab that isn't visible
      // is therefore left alone, and the caller gets false.
      const isVisible = workspace.visibleTabs().some((tab) => tab.id === id)
      if (isVisible) workspace.activate(id)
      return isVisible
    },
    isOpen: (id) => workspace.state.tabs.some((tab) => tab.id === id),
    isActive: (id) => workspace.state.activeID === id,
    close: (id) => void workspace.close(id)
  }
  return (
    <ManuscriptReviewProvider visible={props.visible} tabs={tabs}>
      {props.children}
    </ManuscriptReviewProvider>
  )
}
