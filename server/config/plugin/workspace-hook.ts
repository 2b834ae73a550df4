// How a plugin manages workspaces of its own kind, such as containers or servers that it starts.

import type { JsonRecord } from "#common/json.ts"
import type { Workspace } from "#common/workspace.ts"
import type { Instance } from "#server/runtime/instance/instance.ts"

type Awaitable<Value> = Value | Promise<Value>

/** Where the work of a workspace goes: a folder of this computer, or another agent server. */
export type WorkspaceTarget =
  | { readonly type: "local"; readonly directory: string }
  /** `headers` go with every request, and hold what that server wants to see of a login. */
  | { readonly type: "remote"; readonly url: string; readonly headers: Readonly<Record<string, string>> }

type WorkspaceCandidate = Omit<Workspace, "projectID" | "timeUsed">

/** One that the adapter has found by itself. */
type WorkspaceFound = Omit<Workspace, "id" | "timeUsed" | "extra"> & { readonly extra?: Workspace["extra"] }

export interface WorkspaceAdapter {
  readonly name: string
  readonly description: string
  /** Settles the name, the folder and whatever else is to be stored. */
  readonly configure: (candidate: WorkspaceCandidate, instance: Instance) => Awaitable<WorkspaceCandidate>
  /** `environment` is for an agent server that is started for the workspace; it holds the user's credentials. */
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
