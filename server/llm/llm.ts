// The short API for model calls: `LLM.generate` returns an answer, `LLM.generateObject` an object.

import { Effect } from "effect"
import { LLMClient } from "#server/llm/client.ts"
import { LLMError } from "#server/llm/error.ts"
import { Message, type MessageInput, SystemPart } from "#server/llm/message.ts"
import { LLMRequest, Model } from "#server/llm/model.ts"
import { ToolChoice, type ToolChoiceInput, type ToolDefinition } from "#server/llm/request.ts"
import type { LLMResponse } from "#server/llm/response.ts"
import { type Tool, ToolRuntime } from "#server/llm/tool-runtime.ts"

export interface RequestInput extends Omit<LLMRequest, "system" | "messages" | "tools" | "toolChoice"> {
  readonly system?: string | readonly SystemPart[] | undefined
  readonly messages?: readonly MessageInput[] | undefined
  /** Added as the last user message. */
  readonly prompt?: string | undefined
  readonly tools?: readonly ToolDefinition[] | undefined
  readonly toolChoice?: ToolChoiceInput | undefined
}

interface GenerateObjectResponse<Wanted> {
  readonly object: Wanted
  readonly response: LLMResponse
}

function request({ system, messages = [], prompt, tools = [], toolChoice, ...rest }: RequestInput): LLMRequest {
  if (!(rest.model instanceof Model)) throw new Error("Expected LLM.Model for the model of a request")
  return {
    ...rest,
    system: SystemPart.content(system),
    messages: [...messages.map(Message.make), ...(prompt === undefined ? [] : [Message.user(prompt)])],
    tools,
    toolChoice: toolChoice && ToolChoice.make(toolChoice)
  }
}

const forcedToolName = "generate_object"

/** The object is the input of a tool that the model is forced to call. All protocols support that. */
const generateObject = Effect.fn("LLM.generateObject")(function* <Wanted>(input: RequestInput, tool: Tool<Wanted>) {
  const forcedCall = {
    tools: ToolRuntime.toDefinitions({ [forcedToolName]: tool }),
    toolChoice: ToolChoice.named(forcedToolName)
  }
  const response = yield* LLMClient.generate(LLMRequest.update(request(input), forcedCall))
  const call = response.toolCalls.find(({ name }) => name === forcedToolName)
  if (call === undefined)
    return yield* unusableAnswerError(`model did not call the forced \`${forcedToolName}\` tool`, response)
  const object = yield* Effect.mapError(tool.decode(call.input), ({ message }) =>
    unusableAnswerError(`tool input failed schema decode: ${message}`, response)
  )
  return { object, response } satisfies GenerateObjectResponse<Wanted>
})

/** The cause is the provider's own error, if it sent one. */
const unusableAnswerError = (problem: string, { events }: LLMResponse) =>
  new LLMError({
    module: "LLM",
    method: "generateObject",
    reason: { _tag: "InvalidProviderOutputReason", message: `generateObject: ${problem}` },
    cause: events.find(({ type }) => type === "provider-error")
  })

export const LLM = { request, stream: LLMClient.stream, generate: LLMClient.generate, generateObject }
