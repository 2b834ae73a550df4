// Runs a task that the user gives directly to a subagent. The conversation shows it as a call of the task tool.

import { Effect, Struct } from "effect"
import { generateID } from "#common/identifier.ts"
import { MessageAbortedError, type StoredMessage, type SubtaskPart, type UserMessage } from "#common/records/message.ts"
import { emptyAnswer } from "#server/session/answer/empty.ts"
import type { StepInput } from "#server/session/loop/step.ts"
import { SessionProcessor } from "#server/session/processor.ts"
import { mentionsIn } from "#server/session/request/mention.ts"
import { makeToolSet } from "#server/session/tool/set.ts"
import type { PromptOps } from "#server/tool/task/prompt-ops.ts"

interface Subtask {
  readonly part: SubtaskPart
  /** The message that holds the part. */
  readonly user: UserMessage
}

/**
 * Returns the oldest subtask that hasn't started. The first answers to a message belong to its subtasks, one each. When
 * the user stops an answer, all subtasks that wait at that time are stopped too.
 */
export function pendingSubtask(history: readonly StoredMessage[]): Subtask | undefined {
  for (const { info: user, parts } of history) {
    if (user.role !== "user" || !parts.some(({ type }) => type === "subtask")) continue
    if (history.some((message) => stoppedAt(message) >= user.time.created)) continue
    const startedCount = history.filter(({ info }) => info.role === "assistant" && info.parentID === user.id).length
    const part = parts.filter((part) => part.type === "subtask")[startedCount]
    if (part !== undefined) return { part, user }
  }
  return undefined
}

/** Returns when the user stopped this answer or shell command. A stopped shell command is stored as completed. */
function stoppedAt({ info, parts }: StoredMessage) {
  if (info.role === "user") return -Infinity
  const isStopped =
    MessageAbortedError.isInstance(info.error) ||
    parts.some(
      (part) => part.type === "tool" && part.state.status === "completed" && part.state.metadata["interrupted"]
    )
  return isStopped ? (info.time.completed ?? info.time.created) : -Infinity
}

export const makeSubtask = Effect.gen(function* () {
  const processors = yield* SessionProcessor
  const resolveTools = yield* makeToolSet

  return Effect.fn("SessionPrompt.handleSubtask")(function* (
    { part, user }: Subtask,
    { session, agent, model, history, ops }: Omit<StepInput, "user" | "isLast">
  ) {
    const assistantMessage = yield* emptyAnswer(user, agent, model)
    const processor = yield* processors.create({ assistantMessage, sessionID: session.id, model })
    const chosenAgents = user.agentLimit === undefined ? [part.agent] : []
    const extra = { promptOps: withUserChoices(ops, part), chosenAgents }
    const tools = yield* resolveTools({ agent, session, model, processor, messages: history, extra })
    const input = { ...Struct.pick(part, ["description", "prompt", "command"]), subagent_type: part.agent }
    const outcome = yield* processor.perform({ id: generateID("tool"), name: "task", input }, tools)
    return { outcome, message: processor.message }
  }, Effect.scoped)
})

/**
 * Unlike a model, the user may choose the subagent's model, and files that the user mentions are read without asking.
 */
const withUserChoices = (ops: PromptOps, { model, prompt, trustedMentions }: SubtaskPart): PromptOps => ({
  ...ops,
  resolvePromptParts: (text) => ops.resolvePromptParts(text, trustedMentions ?? mentionsIn(prompt)),
  prompt: (input) => ops.prompt(model === undefined ? input : { ...input, model })
})
