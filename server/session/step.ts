// One step of a turn: the model sees the conversation, and writes or calls tools.

import { Effect, Fiber } from "effect"
import { type AgentInfo } from "#common/agent.ts"
import { type StoredMessage, type UserMessage } from "#common/message.ts"
import { type ProviderModel } from "#common/provider.ts"
import { type Session } from "#common/session.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { toModelMessages } from "#server/history/model-messages.ts"
import { emptyAnswer } from "#server/session/empty-answer.ts"
import { SessionProcessor } from "#server/session/processor.ts"
import { SystemPrompt } from "#server/session/system-prompt.ts"
import { makeToolSet } from "#server/session/tool/set.ts"
import { Instruction } from "#server/tool/instruction.ts"

interface StepInput {
  readonly session: Session
  readonly user: UserMessage
  readonly agent: AgentInfo
  readonly model: ProviderModel
  readonly history: ReadonlyArray<StoredMessage>
  /** The agent has used up its steps. */
  readonly isLast: boolean
}

export const makeStep = Effect.gen(function* () {
  const instructions = yield* Instruction
  const plugins = yield* Plugin
  const processors = yield* SessionProcessor
  const resolveTools = yield* makeToolSet
  const systemPrompt = yield* SystemPrompt

  return Effect.fn("SessionPrompt.step")(function* ({ session, user, agent, model, history, isLast }: StepInput) {
    const { id: sessionID, permission } = session
    // The disk looks for them while the database works.
    const instructed = yield* Effect.forkScoped(instructions.system(), { startImmediately: true })
    const assistantMessage = yield* emptyAnswer(user, agent, model)
    const processor = yield* processors.create({ assistantMessage, sessionID, model })
    yield* Effect.addFinalizer(() => instructions.clear(assistantMessage.id))

    const tools = yield* resolveTools({ agent, session, model, processor, messages: history })
    const told = yield* plugins.trigger("experimental.chat.messages.transform", {}, { messages: history })
    const messages = toModelMessages(told.messages, model)
    if (isLast) messages.push({ role: "assistant", content: MAX_STEPS_PROMPT })
    const servers = yield* systemPrompt.mcp(agent, permission)
    const system = [
      ...(yield* systemPrompt.environment(model)),
      ...(yield* Fiber.join(instructed)),
      ...(servers === undefined ? [] : [servers])
    ]

    const outcome = yield* processor.process({
      agent,
      user,
      system,
      tools,
      model,
      sessionID,
      messages,
      ...(permission !== undefined && { permission })
    })
    return { outcome, message: processor.message, calls: processor.calls() }
  }, Effect.scoped)
})

const MAX_STEPS_PROMPT =
  "I have reached the limit of steps for this request. I will call no more tools, and say what is done, what is not, and what I suggest next."
