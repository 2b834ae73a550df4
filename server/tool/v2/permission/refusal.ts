// What the model reads of a refusal, in the words of the first runtime.

import { Effect } from "effect"
import {
  PermissionCorrectedError as Corrected,
  PermissionDeniedError,
  PermissionRejectedError
} from "#server/config/permission/error.ts"
import { firstForm } from "#server/config/permission/form.ts"
import { ToolFailure } from "#server/llm/tool-runtime.ts"
import {
  PermissionBlockedError,
  PermissionCorrectedError,
  PermissionDeclinedError
} from "#server/tool/v2/permission/error.ts"

/** A model that runs a command or changes files has to know that the user said no, and what she wants instead. */
export const explainingRefusal = <A, E, R>(call: Effect.Effect<A, E, R>) =>
  Effect.mapError(call, (error) => {
    const told = inFirstWords(error)
    return told === undefined ? error : new ToolFailure({ message: told.message, error })
  })

function inFirstWords(error: unknown) {
  if (error instanceof PermissionDeclinedError) return new PermissionRejectedError()
  if (error instanceof PermissionCorrectedError) return new Corrected({ feedback: error.feedback })
  if (error instanceof PermissionBlockedError) return new PermissionDeniedError({ ruleset: firstForm(error.rules) })
  return undefined
}
