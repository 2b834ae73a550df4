// Additional git worktrees of a project.

import { Schema } from "effect"

const optionalText = Schema.optionalKey(Schema.String)

export const WorktreeInfo = Schema.Struct({
  name: Schema.String,
  directory: Schema.String,
  /** Absent if no branch is checked out. */
  branch: optionalText
}).annotate({ identifier: "Worktree" })
export type WorktreeInfo = typeof WorktreeInfo.Type

export const WorktreeCreateInput = Schema.Struct({
  name: optionalText,
  /** Runs after the start command of the project. */
  startCommand: optionalText
}).annotate({ identifier: "WorktreeCreateInput" })
export type WorktreeCreateInput = typeof WorktreeCreateInput.Type

export const WorktreeTarget = Schema.Struct({ directory: Schema.NonEmptyString }).annotate({
  identifier: "WorktreeTarget"
})
export type WorktreeTarget = typeof WorktreeTarget.Type
