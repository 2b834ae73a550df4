// Further checkouts of a project.

import { Schema } from "effect"

const optionalText = Schema.optionalKey(Schema.String)

export const WorktreeInfo = Schema.Struct({
  name: Schema.String,
  directory: Schema.String,
  /** Absent for a detached checkout. */
  branch: optionalText
}).annotate({ identifier: "Worktree" })
export type WorktreeInfo = typeof WorktreeInfo.Type

export const WorktreeCreateInput = Schema.Struct({
  name: optionalText,
  /** Runs after the project's own start command. */
  startCommand: optionalText
}).annotate({ identifier: "WorktreeCreateInput" })
export type WorktreeCreateInput = typeof WorktreeCreateInput.Type

export const WorktreeTarget = Schema.Struct({ directory: Schema.NonEmptyString }).annotate({
  identifier: "WorktreeTarget"
})
export type WorktreeTarget = typeof WorktreeTarget.Type
