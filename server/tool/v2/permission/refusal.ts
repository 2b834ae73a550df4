// Explains refused permissions to the model with the same messages as the first runtime.

import { Effect } from "effect"
import {
  PermissionCorrectedError as Corrected,
  PermissionDeniedError,
  PermissionRejectedError
} from "#server/config/permission/error.ts"
import { toRuleset } from "#server/config/permission/to-ruleset.ts"
import { ToolFailure } from "#server/llm/tool-runtime.ts"
import {
  PermissionBlockedError,
  PermissionCorrectedError,
  PermissionDeclinedError
} from "#server/tool/v2/permission/error.ts"

/** Used by tools whose refusal the model has to understand, with the user's feedback. */
export const passRefusalToModel = <A, E, R>(call: Effect.Effect<A, E, R>) =>
  Effect.mapError(call, (error) => {
    const runtimeError = firstRuntimeError(error)
    return runtimeError === undefined ? error : new ToolFailure({ message: runtimeError.message, error })
  })

function firstRuntimeError(error: unknown) {
  if (error instanceof PermissionDeclinedError) return new PermissionRejectedError()
  if (error instanceof PermissionCorrectedError) return new Corrected({ feedback: error.feedback })
  if (error instanceof PermissionBlockedError) return new PermissionDeniedError({ ruleset: toRuleset(error.rules) })
  return undefined
}
