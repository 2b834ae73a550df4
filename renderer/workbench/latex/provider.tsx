/*
 * Supplies the review coordinator with the account key and with a lookup of a project's tabs. The
 * lookup takes the tabs from the workspace store and joins each with its editor, at the time of
 * the call, so its result is a snapshot.
 */
import type { ParentProps } from "solid-js"
import { LatexReviewCoordinatorProvider } from "#renderer/latex/review/coordinator.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"
import { editsLatexProject } from "#renderer/workbench/tabs/workspace-tab.ts"

/** Wraps the tabs of all conversations, so that a review decision reaches every tab of the project. */
export function LatexTabsProvider(props: ParentProps) {
  const { state, workspace } = useShell()
  const tabsOf = (projectID: string) =>
    workspace.state.tabs
      .filter((tab) => editsLatexProject(tab, projectID))
      .map(({ id, loading, dirty, failed }) => ({ id, loading, dirty, failed, editor: workspace.editors.get(id) }))
  return (
    <LatexReviewCoordinatorProvider account={accountKey(state)} tabsOf={tabsOf}>
      {props.children}
    </LatexReviewCoordinatorProvider>
  )
}
