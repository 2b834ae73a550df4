// Workspaces: places other than a project's own checkout where its sessions can run. Either another checkout, or
// another agent server.

import { Schema } from "effect"
import { prefixes } from "#common/identifier.ts"
import { JsonRecord } from "#common/records/json-schema.ts"

const text = Schema.String

export const WorkspaceID = text.check(Schema.isStartingWith(prefixes.workspace))

const workspaceFields = {
  /** The name of the adapter that manages the workspace. */
  type: text,
  name: text,
  branch: Schema.NullOr(text),
  directory: Schema.NullOr(text),
  /** Data of the adapter. */
  extra: Schema.NullOr(Schema.Json)
}

export const Workspace = Schema.Struct({
  id: WorkspaceID,
  ...workspaceFields,
  projectID: text,
  timeUsed: Schema.Natural
}).annotate({
  identifier: "Workspace"
})
export type Workspace = typeof Workspace.Type

/** The status is also "error" if the folder of a local workspace is missing. */
export const ConnectionStatus = Schema.Struct({
  workspaceID: text,
  status: Schema.Literals(["connected", "connecting", "disconnected", "error"])
}).annotate({ identifier: "ConnectionStatus" })
export type ConnectionStatus = typeof ConnectionStatus.Type

export const WorkspaceCreateInput = Schema.Struct({
  id: Schema.optionalKey(WorkspaceID),
  type: text,
  branch: Schema.optionalKey(Schema.NullOr(text)),
  extra: Schema.optionalKey(Schema.NullOr(Schema.Json))
}).annotate({ identifier: "WorkspaceCreateInput" })
export type WorkspaceCreateInput = typeof WorkspaceCreateInput.Type

export const WorkspaceAdapterEntry = Schema.Struct({ type: text, name: text, description: text }).annotate({
  identifier: "WorkspaceAdapterEntry"
})
export type WorkspaceAdapterEntry = typeof WorkspaceAdapterEntry.Type

const eventFields = { seq: Schema.Natural, type: text, data: JsonRecord }

/** An event for another server that synchronises the same sessions. `type` includes the version of the event. */
export const ReplayEvent = Schema.Struct({
  id: text.check(Schema.isStartingWith(prefixes.event)),
  aggregateID: text,
  ...eventFields
}).annotate({ identifier: "ReplayEvent" })
export type ReplayEvent = typeof ReplayEvent.Type

export const HistoryEvent = Schema.Struct({ id: text, aggregate_id: text, ...eventFields }).annotate({
  identifier: "HistoryEvent"
})
export type HistoryEvent = typeof HistoryEvent.Type
