// Why a tool call of the second runtime did not get its permission.

import { Schema } from "effect"
import { PermissionRulesetV2 } from "#common/v2/permission.ts"

/** The user has said no. */
export class PermissionDeclinedError extends Schema.TaggedError<PermissionDeclinedError>()(
  "PermissionV2.DeclinedError",
  {}
) {}

/** The user has said no, and what to do instead. */
export class PermissionCorrectedError extends Schema.TaggedError<PermissionCorrectedError>()(
  "PermissionV2.CorrectedError",
  { feedback: Schema.String }
) {}

/** The rules forbid it. */
export class PermissionBlockedError extends Schema.TaggedError<PermissionBlockedError>()("PermissionV2.BlockedError", {
  rules: PermissionRulesetV2
}) {}
