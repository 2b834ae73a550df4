import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { compileRequest } from "#server/llm/client.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import { amazonBedrock } from "#server/llm/facade/amazon-bedrock.ts"
import type { LLMRequest, ProtocolRequest } from "#server/llm/model.ts"
import { bedrockConverse } from "#server/llm/protocol/bedrock-converse.ts"
import { StreamLifecycle } from "#server/llm/protocol/stream-lifecycle.ts"
import { emptyResponse, reduceResponseState } from "#server/llm/response.ts"

const bedrock = amazonBedrock.configure({ region: "eu-west-1", apiKey: "k" })
const model = bedrock.model("anthropic.claude-v1:0")

const bodyOf = (request: Partial<LLMRequest>) =>
  Effect.map(compileRequest({ model, system: [], messages: [], tools: [], ...request }), ({ call }) =>
    JSON.parse(call.body)
  )

it.effect("translates a whole conversation into a request", () =>
  Effect.gen(function* () {
    const read = { id: "c1", name: "read" }
    const request: LLMRequest = {
      model,
      cache: "auto",
      system: [{ type: "text", text: "You know birds." }],
      messages: [
        {
          role: "user",
          content: [
            { type: "text", text: "What is this?" },
            { type: "media", mediaType: "image/JPG", data: "data:image/jpg;base64,AAAA" },
            { type: "media", mediaType: "application/pdf", data: "BBBB", filename: "白鹭.pdf" }
          ]
        },
        {
          role: "assistant",
          content: [
            { type: "reasoning", text: "A bird.", providerMetadata: { bedrock: { signature: "s1" } } },
            { type: "reasoning", text: "Nobody has signed this." },
            { type: "text", text: " \n" },
            { type: "tool-call", ...read, input: { path: "白鹭.md" } }
          ]
        },
        {
          role: "tool",
          content: [
            {
              type: "tool-result",
              ...read,
              result: {
                type: "content",
                value: [
                  { type: "text", text: "" },
                  { type: "file", uri: "data:image/png;base64,CCCC", mime: "image/png" }
                ]
              }
            }
          ]
        },
        { role: "user", content: [{ type: "text", text: "And?" }] }
      ],
      tools: [{ name: "read", description: "", inputSchema: { type: "object" } }],
      toolChoice: { type: "tool", name: "read" },
      generation: { maxTokens: 100, topK: 5 },
      providerOptions: { bedrock: { serviceTier: { type: "flex" } } }
    }
    const { call } = yield* compileRequest(request)
    const mark = { cachePoint: { type: "default" } }
    assert.strictEqual(
      call.url,
      "https://bedrock-runtime.eu-west-1.amazonaws.com/model/anthropic.claude-v1%3A0/converse-stream"
    )
    assert.deepStrictEqual(JSON.parse(call.body), {
      modelId: model.id,
      system: [{ text: "You know birds." }, mark],
      messages: [
        {
          role: "user",
          content: [
            { text: "What is this?" },
            { image: { format: "jpeg", source: { bytes: "AAAA" } } },
            { text: "白鹭.pdf" },
            { document: { format: "pdf", name: "document-0-2", source: { bytes: "BBBB" } } }
          ]
        },
        {
          role: "assistant",
          content: [
            { reasoningContent: { reasoningText: { text: "A bird.", signature: "s1" } } },
            { toolUse: { toolUseId: "c1", name: "read", input: { path: "白鹭.md" } } }
          ]
        },
        {
          role: "user",
          content: [
            {
              toolResult: {
                toolUseId: "c1",
                content: [{ text: "(no output)" }, { image: { format: "png", source: { bytes: "CCCC" } } }]
              }
            },
            mark,
            { text: "And?" },
            mark
          ]
        }
      ],
      inferenceConfig: { maxTokens: 100 },
      additionalModelRequestFields: { top_k: 5 },
      serviceTier: { type: "flex" },
      toolConfig: {
        tools: [{ toolSpec: { name: "read", inputSchema: { json: { type: "object" } } } }, mark],
        toolChoice: { tool: { name: "read" } }
      }
    })

    const { toolConfig } = yield* bodyOf({ messages: request.messages })
    assert.deepInclude(toolConfig.tools[0].toolSpec, { name: "read" })
    assert.deepStrictEqual(yield* bodyOf({}), { modelId: model.id, messages: [] })
  })
)

it.effect.each<[modelID: string, fields: object, generation: object]>([
  [
    "eu.anthropic.claude-v1:0",
    { thinking: { type: "enabled", budget_tokens: 50 }, output_config: { effort: "low" } },
    { maxTokens: 100 }
  ],
  ["openai.gpt-1:0", { reasoning_effort: "low" }, { maxTokens: 100, temperature: 0 }],
  [
    "amazon.nova-v1:0",
    { reasoningConfig: { type: "enabled", maxReasoningEffort: "low" } },
    { maxTokens: 100, temperature: 0 }
  ]
])("sends the thinking options in the format of %s", ([id, fields, generation]) =>
  Effect.gen(function* () {
    const reasoningConfig = { type: "enabled", budgetTokens: 50, maxReasoningEffort: "low" }
    const body = yield* bodyOf({
      model: bedrock.model(id),
      generation: { maxTokens: 100, temperature: 0 },
      providerOptions: { bedrock: { reasoningConfig } }
    })
    assert.deepStrictEqual(body.additionalModelRequestFields, fields)
    assert.deepStrictEqual(body.inferenceConfig, generation)
  })
)

function hear(...events: readonly object[]): readonly LLMEvent[] {
  const answer = new StreamLifecycle()
  const { step, end } = bedrockConverse.read(answer, {} as ProtocolRequest)
  for (const event of events) step(event)
  if (!answer.isOver) end?.()
  return answer.takeEvents()
}
const thought = (contentBlockIndex: number, reasoningContent: object) => [
  { contentBlockDelta: { contentBlockIndex, delta: { reasoningContent } } },
  { contentBlockStop: { contentBlockIndex } }
]
const stop = { messageStop: { stopReason: "end_turn" } }

it.effect("sends back thinking that has only a signature or encrypted data", () =>
  Effect.gen(function* () {
    const events = hear(...thought(0, { signature: "s1" }), ...thought(1, { redactedContent: "r2" }), stop)
    const { message } = events.reduce(reduceResponseState, emptyResponse)
    const { messages } = yield* bodyOf({ messages: [message] })
    assert.deepStrictEqual(messages[0].content, [
      { reasoningContent: { reasoningText: { text: "", signature: "s1" } } },
      { reasoningContent: { redactedContent: "r2" } }
    ])
  })
)

it("counts cached tokens as input, and finishes only after a stop reason", () => {
  const usage = { inputTokens: 100, outputTokens: 50, totalTokens: 1050 }
  const metadata = { metadata: { usage: { ...usage, cacheReadInputTokens: 800, cacheWriteInputTokens: 100 } } }
  const counts = { inputTokens: 1000, nonCachedInputTokens: 100, cacheReadInputTokens: 800, cacheWriteInputTokens: 100 }
  for (const events of [
    [stop, metadata],
    [metadata, stop]
  ]) {
    const { finishReason, usage } = hear(...events).reduce(reduceResponseState, emptyResponse)
    assert.strictEqual(finishReason, "stop")
    assert.deepInclude(usage, counts)
  }
  assert.deepStrictEqual(hear(metadata), [])
})

it.each([
  ["throttlingException", "Too many requests", { retryable: true }],
  ["serviceUnavailableException", "Try later", { retryable: true }],
  ["validationException", "Malformed input", { retryable: false }],
  ["validationException", "Input is too long for requested model.", { classification: "context-overflow" }]
])("classifies a %s: %s", (type, message, expected) => {
  assert.deepInclude(hear({ [type]: { message } }, stop)[0] as object, { type: "provider-error", message, ...expected })
})
