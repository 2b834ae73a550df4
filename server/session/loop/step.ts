// One step of a turn: the model sees the conversation, and writes or calls tools.

import { Effect, Fiber } from "effect"
import { typedText } from "#common/phrases/interjection.ts"
import type { AgentInfo } from "#common/records/agent.ts"
import type { StoredMessage, UserMessage } from "#common/records/message.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import type { Session as SessionRecord } from "#common/records/session.ts"
import { merge } from "#server/config/permission/rule.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { toModelMessages } from "#server/history/model-messages.ts"
import { Session } from "#server/history/session/session.ts"
import { emptyAnswer } from "#server/session/answer/empty.ts"
import { sendableMessages } from "#server/session/loop/refused-files.ts"
import {
  createStructuredOutputTool,
  STRUCTURED_OUTPUT_SYSTEM_PROMPT,
  withStructuredOutput
} from "#server/session/loop/structured-output.ts"
import { SessionProcessor } from "#server/session/processor.ts"
import { SystemPrompt } from "#server/session/system-prompt.ts"
import { makeToolSet } from "#server/session/tool/set.ts"
import { Instruction } from "#server/tool/instruction.ts"
import type { PromptOps } from "#server/tool/task/prompt-ops.ts"
import { Truncate } from "#server/tool/truncate.ts"

export interface StepInput {
  readonly session: SessionRecord
  readonly user: UserMessage
  readonly agent: AgentInfo
  readonly model: ProviderModel
  readonly history: readonly StoredMessage[]
  /** Whether this step is the last one that the agent may take. */
  readonly isLast: boolean
  readonly ops: PromptOps
}

export const makeStep = Effect.gen(function* () {
  const instructions = yield* Instruction
  const plugins = yield* Plugin
  const processors = yield* SessionProcessor
  const resolveTools = yield* makeToolSet
  const sessions = yield* Session
  const systemPrompt = yield* SystemPrompt
  const truncate = yield* Truncate

  return Effect.fn("SessionPrompt.step")(
    function* (input: StepInput) {
      const { session, user, agent, model, history, isLast, ops } = input
      const { id: sessionID, permission } = session
      // Read the instruction files while the database works.
      const instructionFiber = yield* Effect.forkScoped(
        instructions.system(merge(agent.permission, permission ?? [])),
        { startImmediately: true }
      )
      const assistantMessage = yield* emptyAnswer(user, agent, model)
      const processor = yield* processors.create({ assistantMessage, sessionID, model })
      yield* Effect.addFinalizer(() => instructions.clear(assistantMessage.id))

      let structured: unknown
      const schema = user.format?.type === "json_schema" ? user.format.schema : undefined
      const outputTool = schema && [
        yield* createStructuredOutputTool({ schema, onSuccess: (value) => (structured = value) })
      ]
      const promptParts = history.findLast(({ info }) => info.id === user.id)?.parts ?? []
      const namedAgents = promptParts.flatMap((part) => (part.type === "agent" ? part.name : []))
      const extra = { promptOps: ops, chosenAgents: user.agentLimit === undefined ? namedAgents : [] }
      const tools = yield* resolveTools({
        agent,
        session,
        model,
        processor,
        messages: history,
        extra,
        additionalTools: outputTool ?? []
      })

      const transformed = yield* plugins.trigger("experimental.chat.messages.transform", {}, { messages: history })
      const requestOf = (conversation: readonly StoredMessage[]) => {
        const messages = toModelMessages(conversation, model)
        return isLast ? [...messages, { role: "assistant" as const, content: MAX_STEPS_PROMPT }] : messages
      }
      const request = yield* sendableMessages({
        model,
        stored: history,
        sent: transformed.messages,
        toMessages: requestOf,
        updatePart: sessions.updatePart
      })
      const system = [
        ...(yield* systemPrompt.environment(model)),
        ...(yield* Fiber.join(instructionFiber)),
        yield* systemPrompt.mcp(agent, permission),
        yield* systemPrompt.skills(agent, permission),
        schema && STRUCTURED_OUTPUT_SYSTEM_PROMPT
      ].filter((text) => text !== undefined)

      const outcome = yield* processor.process({
        agent,
        user,
        system,
        tools,
        model,
        sessionID,
        parentSessionID: session.parentID,
        ...request,
        prompt: typedText(promptParts),
        hasUsedTools: history.some((message) => hasCallOf(model, message)),
        ...(permission !== undefined && { permission }),
        ...(schema !== undefined && { toolChoice: "required" })
      })
      const calls = processor.calls()
      const finalMessage = schema && withStructuredOutput(processor.message, structured)
      const end = { calls, refusedWindow: processor.refusedWindow(), answerLength: processor.answerLength() }
      if (finalMessage === undefined) return { ...end, outcome, message: processor.message }
      return { ...end, outcome: "stop" as const, message: yield* sessions.updateMessage(finalMessage) }
    },
    Effect.scoped,
    Effect.provideService(Truncate, truncate)
  )
})

const hasCallOf = ({ id, providerID }: ProviderModel, { info, parts }: StoredMessage) =>
  info.role === "assistant" &&
  info.modelID === id &&
  info.providerID === providerID &&
  parts.some((part) => part.type === "tool" && part.metadata?.["userExecuted"] !== true)

const MAX_STEPS_PROMPT =
  "I have reached the limit of steps for this request. I will call no more tools, and say what is done, what is not, and what I suggest next."
