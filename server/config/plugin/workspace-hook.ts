// Lets a plugin provide its own type of workspaces, such as containers or servers that it starts.

import type { JsonRecord } from "#common/json.ts"
import type { Workspace } from "#common/workspace.ts"
import type { Instance } from "#server/runtime/instance/instance.ts"

type Awaitable<Value> = Value | Promise<Value>

/** The place of a workspace: a folder on this computer, or another agent server. */
export type WorkspaceTarget =
  | { readonly type: "local"; readonly directory: string }
  /** `headers` are sent with every request, and contain the credentials for that server. */
  | { readonly type: "remote"; readonly url: string; readonly headers: Readonly<Record<string, string>> }

type WorkspaceCandidate = Omit<Workspace, "projectID" | "timeUsed">

/** A workspace that the adapter has found. */
type WorkspaceFound = Omit<Workspace, "id" | "timeUsed" | "extra"> & { readonly extra?: Workspace["extra"] }

export interface WorkspaceAdapter {
  readonly name: string
  readonly description: string
  /** Decides the name, the folder and other stored fields. */
  readonly configure: (candidate: WorkspaceCandidate, instance: Instance) => Awaitable<WorkspaceCandidate>
  /**
   * `environment` is meant for an agent server that is started for the workspace. It contains the user's credentials.
   */
  readonly create: (
    workspace: Workspace,
    environment: Readonly<Record<string, string | undefined>>,
    source: JsonRecord | undefined,
    instance: Instance
  ) => Awaitable<void>
  readonly list: (instance: Instance) => Awaitable<readonly WorkspaceFound[]>
  readonly remove: (workspace: Workspace, instance: Instance) => Awaitable<void>
  readonly target: (workspace: Workspace) => Awaitable<WorkspaceTarget>
}
