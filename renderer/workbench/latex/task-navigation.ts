// Limits how the agent's LaTeX tools may switch tabs: they can open a project that they create or refer to, but not
// replace the file that the user is editing.

import type { ToolEvent } from "#renderer/platform/event/tool.ts"
import type { WorkspaceTabStore } from "#renderer/workbench/tabs/workspace-tab-store.ts"

export type LatexTaskNavigation = ReturnType<typeof createLatexTaskNavigation>

export function createLatexTaskNavigation(options: {
  scope: () => string
  workspace: WorkspaceTabStore
  /** Whether the workspace is visible. */
  visible: () => boolean
}) {
  const { workspace } = options
  const created = new Set<string>()
  const awaitingFirstEdit = new Set<string>()

  /** Returns the id of the project's tab, or undefined if the user has closed it. */
  function open({
    projectID,
    path,
    workspaceIntent: intent
  }: Pick<ToolEvent, "projectID" | "path" | "workspaceIntent">) {
    if (!projectID) return undefined
    const key = JSON.stringify([options.scope(), projectID])
    const isFirstCreate = intent === "create" && !created.has(key)
    if (isFirstCreate) created.add(key)
    const isFirstEdit = intent === "edit" && Boolean(path) && awaitingFirstEdit.delete(key)

    const target = { module: "latex", targetID: projectID } as const
    const tab = workspace.find(target)
    const active = workspace.activeTab()
    const mustActivate = isFirstCreate || intent === "navigate"
    const opensPath = !tab || mustActivate || (isFirstEdit && tab.id === active?.id && options.visible())

    const id = workspace.openTask(
      { ...target, ...(opensPath && path && { targetPath: path }) },
      active?.module !== "latex"
    )
    if (!id) return undefined
    if (isFirstCreate) awaitingFirstEdit.add(key)
    if (mustActivate) workspace.activate(id)
    return id
  }

  function clear() {
    created.clear()
    awaitingFirstEdit.clear()
  }

  return { open, clear }
}
