// The state of a folder under version control.

import { Schema } from "effect"

const status = Schema.Literals(["added", "deleted", "modified"])
const countFields = { file: Schema.String, additions: Schema.Finite, deletions: Schema.Finite }

export const VcsInfo = Schema.Struct({
  branch: Schema.optionalKey(Schema.String),
  default_branch: Schema.optionalKey(Schema.String)
}).annotate({ identifier: "VcsInfo" })
export type VcsInfo = typeof VcsInfo.Type

export const VcsFileStatus = Schema.Struct({ ...countFields, status }).annotate({ identifier: "VcsFileStatus" })
export type VcsFileStatus = typeof VcsFileStatus.Type

export const VcsFileDiff = Schema.Struct({
  ...countFields,
  patch: Schema.optionalKey(Schema.String),
  status: Schema.optionalKey(status)
}).annotate({ identifier: "VcsFileDiff" })
export type VcsFileDiff = typeof VcsFileDiff.Type

/**
 * "git" compares the working tree with its last commit, "branch" with the point where the branch left the default one.
 */
export const VcsMode = Schema.Literals(["git", "branch"])
export type VcsMode = typeof VcsMode.Type
