// Deletes a LaTeX project only if none of its tabs, in any conversation, has unsaved text.

import { createComputed, createMemo, createSignal, on } from "solid-js"
import type { DesktopFailureCode, DesktopResult } from "#common/bridge/result.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { prepareEachTab } from "#renderer/latex/each-tab.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import type { WorkspaceTabStore } from "#renderer/workbench/tabs/workspace-tab-store.ts"
import { editsLatexProject, type WorkspaceTab } from "#renderer/workbench/tabs/workspace-tab.ts"

export function createLatexProjectDeletion(options: {
  bridge: Pick<ShellBridge, "latex"> | undefined
  accountID: () => string | undefined
  backend: () => string | undefined
  tabs: WorkspaceTabStore
}) {
  const { tabs } = options
  const [deleting, setDeleting] = createSignal<readonly string[]>([])
  const locked = (projectID: string) => deleting().includes(projectID)
  // Joined into one string, so the memo changes only if one of the two values really differs.
  const account = createMemo(() => JSON.stringify([options.accountID(), options.backend()]))
  const freshness = createFreshness()
  createComputed(
    on(account, () => {
      // Removals that are still running become stale first. Then the locks are emptied, so that
      // they don't block the projects of the next account.
      freshness.invalidate()
      setDeleting([])
    })
  )

  async function remove(projectID: string, accountID: string): Promise<DesktopResult<unknown>> {
    const deleteProject = options.bridge?.latex?.deleteProject
    if (!deleteProject) return refusal("unavailable")
    // There is no await between this check and the call of `setDeleting`, so of two calls in a row
    // the second one already finds the lock.
    if (locked(projectID)) return refusal("locked")
    if (accountID !== options.accountID()) return refusal("account-changed")

    const isFresh = freshness.capture()
    setDeleting((ids) => [...ids, projectID])
    // Freshness is checked again after the tabs are ready, since saving can take long enough for
    // the account to change. A rejection is logged and leaves `answer` undefined, which ends as
    // "unavailable".
    const answer = await prepareTabs(projectID, isFresh)
      .then((isReady) => (isReady && isFresh() ? deleteProject(projectID, accountID) : refusal("locked")))
      .catch(logFailure("delete a LaTeX project"))
    // Returns without touching the tabs or the locks: the list was already emptied, and the same
    // id in it now would belong to a newer removal.
    if (!isFresh()) return refusal("account-changed")
    if (answer?.ok) tabs.removeLatexProject(projectID)
    setDeleting((ids) => ids.filter((id) => id !== projectID))
    return answer ?? refusal("unavailable")
  }

  function prepareTabs(projectID: string, isFresh: () => boolean) {
    // A function instead of a list, so that tabs opened during a save can be found by reading it
    // again.
    const open = () => tabs.state.tabs.filter((tab) => editsLatexProject(tab, projectID))
    return prepareEachTab(open, (tab) => isFresh() && prepareTab(tab))
  }

  // Without an editor, only the tab's own flags can tell whether text would be lost. With one,
  // `prepareDelete` takes precedence over `save`. The last check covers typing during the save: if
  // `save` resolves to true but `dirty()` is true again, the tab is not ready and the removal ends
  // as "locked".
  async function prepareTab(tab: WorkspaceTab) {
    const editor = tabs.editors.get(tab.id)
    if (tab.loading) return false
    if (!editor) return !tab.dirty && !tab.failed
    const isReady = editor.prepareDelete ? await editor.prepareDelete() : !editor.dirty() || (await editor.save())
    return isReady && !editor.dirty()
  }

  return { locked, remove }
}

const refusal = (code: DesktopFailureCode) => ({ ok: false, code }) as const
