// The data that the classic layout stores about a server's projects and workspaces.

import type { ServerScope } from "#renderer/platform/scope.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

export interface ClassicRecord {
  /** Keyed by the workspace's path key. */
  workspaceName: Record<string, string>
  /** Keyed by project id and branch, so that a workspace that is created again keeps its name. */
  workspaceBranchName: Record<string, Record<string, string>>
  /** Keyed by project root. The root itself isn't in the list. */
  workspaceOrder: Record<string, string[]>
  workspaceExpanded: Record<string, boolean>
  /** Keyed by project root. */
  lastProjectSession: Record<string, { directory: string; id: string; at: number }>
  gettingStartedDismissed: boolean
}

export const createClassicRecord = (scope: ServerScope) =>
  persisted<ClassicRecord>(Persist.serverGlobal(scope, "layout.page", ["layout.page.v1"]), {
    workspaceName: {},
    workspaceBranchName: {},
    workspaceOrder: {},
    workspaceExpanded: {},
    lastProjectSession: {},
    gettingStartedDismissed: false
  })
