// A subagent at work in a session of its own: what it may do there, and what comes of it.

import { Effect, Schema, Struct } from "effect"
import type { AgentInfo } from "#common/agent.ts"
import { generateID } from "#common/identifier.ts"
import type { StoredMessage, UserMessage } from "#common/message.ts"
import type { PermissionRuleset } from "#common/permission.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import type { PromptOps } from "#server/tool/task/prompt-ops.ts"

/** Says to the model why a task has no result. */
export class TaskError extends Schema.TaggedError<TaskError>()("TaskError", { message: Schema.String }) {}

const subagentFailed = (sessionID: string, reason: string) =>
  new TaskError({ message: `Subagent failed (task_id: ${sessionID}): ${reason}` })

/** Prohibitions are inherited. Handing work on and the todo list are closed, unless the subagent's rules name them. */
export const deriveSubagentSessionPermission = (input: {
  /** With the rules that were written for it alone, not those that hold for every agent. */
  readonly subagent: Pick<AgentInfo, "permission">
  readonly parentSessionPermission: PermissionRuleset
}): PermissionRuleset => [
  ...input.parentSessionPermission.filter(
    ({ permission, action }) => permission === "external_directory" || action === "deny"
  ),
  ...["todowrite", "task"]
    .filter((name) => !input.subagent.permission.some(({ permission }) => permission === name))
    .map((permission) => ({ permission, pattern: "*", action: "deny" as const }))
]

interface Assignment {
  readonly sessionID: string
  readonly prompt: string
  readonly subagent: AgentInfo
  /** That of the calling turn. The tools that it switches off stay off; its model serves a subagent that has none. */
  readonly request: UserMessage
}

/** Gives the subagent's last words. Interruption stops its session. */
export const runSubagent = Effect.fn("TaskTool.runSubagent")(
  function* (ops: PromptOps, { sessionID, prompt, subagent, request }: Assignment) {
    const { variant, ...chosen }: UserMessage["model"] = subagent.model ?? request.model
    const answer = yield* ops
      .prompt({
        sessionID,
        messageID: generateID("message"),
        agent: subagent.name,
        model: chosen,
        ...(variant !== undefined && { variant }),
        ...Struct.pick(request, ["tools"]),
        parts: yield* ops.resolvePromptParts(prompt)
      })
      .pipe(Effect.mapError((error) => subagentFailed(sessionID, errorMessage(error))))
    const failure = failureOf(answer)
    if (failure !== undefined) return yield* subagentFailed(sessionID, failure)
    return answer.parts.findLast((part) => part.type === "text")?.text ?? ""
  },
  (run, ops, { sessionID }) => Effect.onInterrupt(run, () => ops.cancel(sessionID))
)

function failureOf({ info, parts }: StoredMessage) {
  // A run that is stopped before its first step answers with the question.
  if (info.role === "user") return "Aborted"
  if (info.error !== undefined) return "message" in info.error.data ? info.error.data.message : info.error.name
  const failed = parts.flatMap((part) => (part.type === "tool" && part.state.status === "error" ? [part.state] : []))
  return failed.at(-1)?.error
}
