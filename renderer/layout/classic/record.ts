// What the classic layout remembers of a server's projects and of their workspaces.

import type { ServerScope } from "#renderer/platform/scope.ts"
import { persisted } from "#renderer/platform/storage/persisted.ts"
import { Persist } from "#renderer/platform/storage/target.ts"

export interface ClassicRecord {
  /** By the workspace's path key. */
  workspaceName: Record<string, string>
  /** By project id and branch, for a workspace that is made again. */
  workspaceBranchName: Record<string, Record<string, string>>
  /** By project root, which itself is not among them. */
  workspaceOrder: Record<string, string[]>
  workspaceExpanded: Record<string, boolean>
  /** By project root. */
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
