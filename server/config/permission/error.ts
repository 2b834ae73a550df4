// The errors of refused tool calls. Their messages are sent to the model.

import { Schema } from "effect"
import { PermissionRuleset } from "#common/records/permission.ts"
import type { ToolFailureReason } from "#common/tool/tool-failure.ts"

const rejected = "The user rejected permission to use this specific tool call"

export class PermissionRejectedError extends Schema.TaggedError<PermissionRejectedError>()(
  "PermissionRejectedError",
  {}
) {
  readonly reason: ToolFailureReason = "rejected"
  override get message() {
    return `${rejected}.`
  }
}

export class PermissionCorrectedError extends Schema.TaggedError<PermissionCorrectedError>()(
  "PermissionCorrectedError",
  { feedback: Schema.String }
) {
  readonly reason: ToolFailureReason = "corrected"
  override get message() {
    return `${rejected} with the following feedback: ${this.feedback}`
  }
}

export class PermissionDeniedError extends Schema.TaggedError<PermissionDeniedError>()("PermissionDeniedError", {
  ruleset: PermissionRuleset
}) {
  readonly reason: ToolFailureReason = "forbidden"
  override get message() {
    return `The user has specified a rule which prevents you from using this specific tool call. Here are some of the relevant rules ${JSON.stringify(this.ruleset)}`
  }
}

export type PermissionError = PermissionRejectedError | PermissionCorrectedError | PermissionDeniedError
