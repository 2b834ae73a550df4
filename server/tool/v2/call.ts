// Helpers for the tools of the second runtime: registration, permissions and errors.

import { Cause, Effect, Layer } from "effect"
import type { PermissionAssertInput } from "#common/records/v2/permission.ts"
import type { AgentToolAlias, AgentToolName } from "#common/tool/agent-tools.ts"
import type { FileCall } from "#server/history/known-files.ts"
import { ToolFailure } from "#server/llm/tool-runtime.ts"
import type { ToolAsk } from "#server/tool/tool.ts"
import type { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { ToolsV2 } from "#server/tool/v2/registry.ts"
import type { ToolContextV2, ToolV2 } from "#server/tool/v2/tool.ts"

/** Registers a tool in a location until its services are closed. */
export const toolLayer = <E, R>(name: AgentToolName | AgentToolAlias, make: Effect.Effect<ToolV2 | undefined, E, R>) =>
  Layer.effectDiscard(
    Effect.gen(function* () {
      const tools = yield* ToolsV2
      const tool = yield* make
      if (tool !== undefined) yield* Effect.orDie(tools.register({ [name]: tool }))
    })
  )

export const callOf = ({ sessionID, assistantMessageID }: ToolContextV2): FileCall => ({
  sessionID,
  messageID: assistantMessageID
})

interface Request extends Pick<PermissionAssertInput, "action" | "resources" | "save" | "metadata"> {
  /** Set if the resources are file names relative to this folder, so that rules with absolute paths match them too. */
  readonly root?: string
}

/** Checks the rules for a call and asks the user if necessary. Fails if the call is refused. */
export const assertPermission = (
  { sessionID, agent, assistantMessageID, toolCallID }: ToolContextV2,
  permission: PermissionV2["Service"],
  request: Request
) =>
  permission.assert({
    ...request,
    sessionID,
    agent,
    source: { type: "tool", messageID: assistantMessageID, callID: toolCallID }
  })

/** Makes the function with which code of both runtimes asks for permission. */
export const askWith =
  (context: ToolContextV2, permission: PermissionV2["Service"]) =>
  ({ permission: action, patterns: resources, always: save, metadata, root }: ToolAsk) =>
    assertPermission(context, permission, { action, resources, save, metadata, ...(root !== undefined && { root }) })

/**
 * Replaces any error by this message for the model, and logs the reason. A `ToolFailure` of the call itself stays as it
 * is, because the model can do something about it.
 */
export const withFailureMessage =
  (message: string) =>
  <A, E, R>(call: Effect.Effect<A, E, R>): Effect.Effect<A, ToolFailure, R> =>
    Effect.catchCause(call, (cause) => {
      if (Cause.hasInterrupts(cause)) return Effect.failCause(cause as Cause.Cause<never>)
      const error = Cause.squash(cause)
      if (error instanceof ToolFailure) return Effect.fail(error)
      return Effect.andThen(Effect.logInfo(message, cause), new ToolFailure({ message, error }))
    })

/** Passes the messages of these errors on to the model, which can correct its patch or text. */
export const passErrorsToModel = (...kinds: readonly (abstract new (...fields: never) => Error)[]) =>
  Effect.mapError(<E>(error: E) =>
    error instanceof Error && kinds.some((Kind) => error instanceof Kind)
      ? new ToolFailure({ message: error.message, error })
      : error
  )
