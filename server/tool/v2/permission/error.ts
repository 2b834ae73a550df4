// The errors for refused permissions in the second runtime.

import { Schema } from "effect"
import { PermissionRulesetV2 } from "#common/records/v2/permission.ts"

/** The user has refused. */
export class PermissionDeclinedError extends Schema.TaggedError<PermissionDeclinedError>()(
  "PermissionV2.DeclinedError",
  {}
) {}

/** The user has refused and said what to do instead. */
export class PermissionCorrectedError extends Schema.TaggedError<PermissionCorrectedError>()(
  "PermissionV2.CorrectedError",
  { feedback: Schema.String }
) {}

/** A rule denies the call. */
export class PermissionBlockedError extends Schema.TaggedError<PermissionBlockedError>()("PermissionV2.BlockedError", {
  rules: PermissionRulesetV2
}) {}
