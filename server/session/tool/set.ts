// Prepares the tools of a step for the calls of the model.

import { Effect, Result } from "effect"
import { isRecord } from "#common/json.ts"
import type { AgentInfo } from "#common/records/agent.ts"
import type { StoredMessage } from "#common/records/message.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import type { Session } from "#common/records/session.ts"
import { Config } from "#server/config/config.ts"
import { merge, rulesForTool } from "#server/config/permission/rule.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { latest } from "#server/history/latest.ts"
import type { LocalTool } from "#server/llm/tool-runtime.ts"
import { Image } from "#server/project/image.ts"
import { untilAborted } from "#server/runtime/signal.ts"
import { Permission } from "#server/session/permission.ts"
import type { StepProcessor } from "#server/session/processor.ts"
import { attachedTo } from "#server/session/tool/calls.ts"
import { afterEarlierEdits } from "#server/session/tool/order.ts"
import { finishedCalls, isStuck } from "#server/session/tool/repetition.ts"
import { correctTypes } from "#server/tool/argument-types.ts"
import { makeMcpTools } from "#server/tool/mcp/tools.ts"
import { ToolRegistry } from "#server/tool/registry.ts"
import { fromTool } from "#server/tool/schema.ts"
import type { RawTool, Tool, ToolContext, ToolExtra, ToolResult } from "#server/tool/tool.ts"

interface ToolSetInput {
  readonly agent: AgentInfo
  readonly session: Session
  readonly model: ProviderModel
  readonly processor: StepProcessor
  readonly messages: readonly StoredMessage[]
  readonly extra?: ToolExtra
  /** Additional tools for this step. Each replaces another tool with the same name. */
  readonly additionalTools?: readonly Tool[]
}

export const makeToolSet = Effect.gen(function* () {
  const config = yield* Config
  const images = yield* Image
  const mcpTools = yield* makeMcpTools
  const permission = yield* Permission
  const plugins = yield* Plugin
  const registry = yield* ToolRegistry

  /**
   * Resizes pictures for the model, and withholds damaged or too large ones. Providers would reject them, and every
   * later request with them.
   */
  const withFittingPictures = Effect.fnUntraced(function* (result: ToolResult) {
    if (result.attachments === undefined) return result
    const attachments = [...result.attachments]
    const withheld: Record<string, unknown> = {
      ...(isRecord(result.metadata["withheld"]) && result.metadata["withheld"])
    }
    for (const [index, file] of attachments.entries()) {
      if (!file.mime.startsWith("image/") || index in withheld) continue
      const fitted = yield* Effect.result(images.normalize(file))
      if (Result.isSuccess(fitted)) attachments[index] = fitted.success
      else if (fitted.failure._tag !== "Image.ResizerUnavailableError") withheld[index] = fitted.failure.message
    }
    const metadata = Object.keys(withheld).length === 0 ? result.metadata : { ...result.metadata, withheld }
    return { ...result, attachments, metadata }
  })

  return Effect.fn("SessionPrompt.resolveTools")(function* (input: ToolSetInput) {
    const { agent, session, model, processor } = input
    const sessionID = session.id
    const messageID = processor.message.id
    const ruleset = merge(agent.permission, session.permission ?? [])
    // Tools are called outside of this fiber, and need its context.
    const run = Effect.runPromiseWith(yield* Effect.context())

    const { instructions } = yield* config.get()
    const waitForEdits = afterEarlierEdits()
    const call = (tool: Tool | RawTool, args: unknown, callID: string) => {
      const rules = rulesForTool(tool.id, ruleset)
      const context: ToolContext = {
        sessionID,
        messageID,
        callID,
        agent: agent.name,
        abort: processor.signal,
        extra: { ...input.extra, model, instructions },
        rules,
        messages: input.messages,
        metadata: (update) => processor.updateToolCall(callID, update),
        ask: (request) => {
          const decision = permission.ask({ ...request, sessionID, tool: { messageID, callID }, ruleset: rules })
          return Effect.raceFirst(decision, interruptAfter(processor.signal, 0))
        }
      }
      const callInfo = { tool: tool.id, sessionID, callID }
      const work = Effect.gen(function* () {
        const newCall = { tool: tool.id, input: args }
        if (isStuck(finishedCalls(input.messages), newCall)) {
          const metadata = { ...newCall, ...(tool.originalName && { toolName: tool.originalName }) }
          yield* context.ask({ permission: "doom_loop", patterns: [tool.id], always: [tool.id], metadata })
        }
        const hookOutput = yield* plugins.trigger("tool.execute.before", callInfo, { args })
        const afterInput = { ...callInfo, args: hookOutput.args }
        if ("convert" in tool) {
          const answer = yield* plugins.trigger(
            "tool.execute.after",
            afterInput,
            yield* tool.execute(hookOutput.args, context)
          )
          return yield* tool.convert(answer, context)
        }
        const result = yield* tool.execute(hookOutput.args, context)
        const attachments = result.attachments?.map((file) => attachedTo({ sessionID, messageID }, file))
        const output = { ...result, ...(attachments !== undefined && { attachments }) }
        return yield* plugins.trigger("tool.execute.after", afterInput, output)
      })
      return work.pipe(
        processor.watchFiles(tool, args, callID),
        waitForEdits(tool.id),
        Effect.flatMap(withFittingPictures),
        Effect.raceFirst(interruptAfter(processor.signal, tool.lingerMs ?? 0)),
        Effect.onExit((exit) => processor.completeToolCall(callID, exit))
      )
    }

    const caller = {
      providerID: model.providerID,
      modelID: model.api.id,
      agent,
      permission: session.permission ?? [],
      switches: latest(input.messages).user?.tools
    }
    const ownTools = yield* registry.tools(caller)
    const ownIDs = ownTools.map(({ id }) => id)
    // They come last, because everything behind a tool that is new has to be sent again without the prompt cache.
    const outsideTools = (yield* mcpTools).filter(({ id }) => !ownIDs.includes(id))
    const tools: Record<string, LocalTool> = {}
    for (const tool of [...ownTools, ...outsideTools, ...(input.additionalTools ?? [])]) {
      const inputSchema = fromTool(tool)
      tools[tool.id] = {
        description: tool.description,
        inputSchema,
        execute: (args, { id }) => run(call(tool, correctTypes(args, inputSchema), id))
      }
    }
    return tools
  })
})

/** Interrupts the work that it races with, `lingerMs` after the signal. */
const interruptAfter = (signal: AbortSignal, lingerMs: number) =>
  untilAborted(signal).pipe(Effect.andThen(Effect.sleep(lingerMs)), Effect.andThen(Effect.interrupt))
