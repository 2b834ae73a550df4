// How far the agent's LaTeX tools may move the user: to a project they create or point at, never away from her file.

import type { ToolEvent } from "#renderer/platform/event/tool.ts"
import type { WorkspaceTabStore } from "#renderer/workbench/tabs/workspace-tab-store.ts"

export type LatexTaskNavigation = ReturnType<typeof createLatexTaskNavigation>

export function createLatexTaskNavigation(options: {
  scope: () => string
  workspace: WorkspaceTabStore
  /** The workspace is on screen. */
  visible: () => boolean
}) {
  const { workspace } = options
  const created = new Set<string>()
  const awaitingFirstEdit = new Set<string>()

  /** Answers the project's tab, unless the user has closed it. */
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
    const [tab, active] = [workspace.find(target), workspace.active()]
    const leadsThere = isFirstCreate || intent === "navigate"
    const followsPath = !tab || leadsThere || (isFirstEdit && tab.id === active?.id && options.visible())

    const id = workspace.openTask(
      { ...target, ...(followsPath && path && { targetPath: path }) },
      active?.module !== "latex"
    )
    if (!id) return undefined
    if (isFirstCreate) awaitingFirstEdit.add(key)
    if (leadsThere) workspace.activate(id)
    return id
  }

  function clear() {
    created.clear()
    awaitingFirstEdit.clear()
  }

  return { open, clear }
}
