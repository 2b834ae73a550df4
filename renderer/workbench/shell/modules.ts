// The pages and panels of the workbench.

import type { DocumentFilter } from "#renderer/documents/types.ts"
import type { ToolModule, WorkspaceModule } from "#renderer/platform/event/tool.ts"

export type { DocumentFilter, WorkspaceModule }

/** "code" is the conversation without a panel. */
export type Page = "code" | ToolModule
export type Panel = WorkspaceModule | UtilityPanel
/** Panels that have one tab of their own beside the document tabs. */
export type UtilityPanel = (typeof UTILITY_PANELS)[number]
/** Shows the files that the agent has created in the conversation, or all files of the folder. */
export type FileFilter = "generated" | "all"

const WORKSPACE_MODULES = ["writing", "latex", "review"] as const satisfies WorkspaceModule[]
const UTILITY_PANELS = ["knowledge", "question", "browser", "files", "documents"] as const
const WORKBENCH_MODULES = ["code", ...WORKSPACE_MODULES, "knowledge", "question"] as const satisfies Page[]

export const isWorkspaceModule = isOneOf(WORKSPACE_MODULES)
export const isUtilityPanel = isOneOf(UTILITY_PANELS)
export const isWorkbenchModuleID = isOneOf(WORKBENCH_MODULES)

function isOneOf<Name>(names: readonly Name[]) {
  return (value: unknown): value is Name => names.some((name) => name === value)
}
