import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { compileRequest } from "#server/llm/client.ts"
import type { FinishReason, LLMEvent } from "#server/llm/event.ts"
import { anthropic } from "#server/llm/facade/anthropic.ts"
import type { Message } from "#server/llm/message.ts"
import type { LLMRequest, ProtocolRequest } from "#server/llm/model.ts"
import { anthropicMessages } from "#server/llm/protocol/anthropic-messages.ts"
import { StreamLifecycle } from "#server/llm/protocol/stream-lifecycle.ts"
import { emptyResponse, reduceResponseState } from "#server/llm/response.ts"

const model = anthropic.configure({ headers: { "Anthropic-Beta": "mine" }, apiKey: "k1" }).model("claude-opus-5-1")

const write = (request: Partial<LLMRequest>) =>
  Effect.map(compileRequest({ model, system: [], messages: [], tools: [], ...request }), ({ call }) => ({
    ...call,
    body: JSON.parse(call.body)
  }))

const text = (text: string) => ({ type: "text" as const, text })
const user = (...content: Extract<Message, { role: "user" }>["content"]): Message => ({ role: "user", content })
const mark = { cache_control: { type: "ephemeral" } }

it.effect("translates a whole conversation into a request", () =>
  Effect.gen(function* () {
    const png = "data:image/png;base64,AAAA"
    const { url, headers, body } = yield* write({
      cache: "auto",
      system: [text("You know birds."), text("It is Monday.")],
      messages: [
        user(text("What is this?"), {
          type: "media",
          mediaType: "application/pdf",
          data: "AAAA",
          filename: "白鹭.pdf"
        }),
        { role: "assistant", content: [{ type: "tool-call", id: "c1", name: "read", input: "{n" }] },
        {
          role: "tool",
          content: [
            { type: "tool-result", id: "c1", name: "read", result: { type: "error", value: "No such file" } },
            { type: "tool-result", id: "c2", name: "read", result: { type: "text", value: "" } },
            {
              type: "tool-result",
              id: "c3",
              name: "read",
              result: { type: "content", value: [text("An egret:"), { type: "file", uri: png, mime: "image/png" }] }
            }
          ]
        }
      ],
      tools: [{ name: "read", description: "Reads", inputSchema: { properties: {} } }],
      toolChoice: { type: "required" },
      generation: { temperature: 0.5, topP: 0.9, stop: ["END"] },
      providerOptions: {
        anthropic: {
          thinking: { type: "adaptive", blockBinding: { prefixMismatchBehavior: "drop_block" } },
          effort: "high"
        }
      }
    })
    assert.strictEqual(url, "https://api.anthropic.com/v1/messages")
    assert.deepInclude(headers, {
      "x-api-key": "k1",
      "anthropic-version": "2023-06-01",
      "anthropic-beta": "mine,thinking-binding-controls-2026-08-01"
    })
    assert.deepStrictEqual(body, {
      model: "claude-opus-5-1",
      system: [text("You know birds."), { ...text("It is Monday."), ...mark }],
      messages: [
        {
          role: "user",
          content: [
            text("What is this?"),
            {
              type: "document",
              source: { type: "base64", media_type: "application/pdf", data: "AAAA" },
              title: "白鹭.pdf"
            }
          ]
        },
        { role: "assistant", content: [{ type: "tool_use", id: "c1", name: "read", input: {}, ...mark }] },
        {
          role: "user",
          content: [
            { type: "tool_result", tool_use_id: "c1", content: [text("No such file")], is_error: true },
            { type: "tool_result", tool_use_id: "c2" },
            {
              type: "tool_result",
              tool_use_id: "c3",
              content: [
                text("An egret:"),
                { type: "image", source: { type: "base64", media_type: "image/png", data: "AAAA" } }
              ],
              ...mark
            }
          ]
        }
      ],
      max_tokens: 32_000,
      stop_sequences: ["END"],
      thinking: { type: "adaptive", block_binding: { prefix_mismatch_behavior: "drop_block" } },
      output_config: { effort: "high" },
      tools: [
        {
          name: "read",
          description: "Reads",
          input_schema: { type: "object", properties: {} },
          eager_input_streaming: true,
          ...mark
        }
      ],
      tool_choice: { type: "any" },
      stream: true
    })
  })
)

it.effect("raises the output limit when the thinking budget would use it up", () =>
  Effect.gen(function* () {
    const thinking = { type: "enabled", budgetTokens: 16_000 }
    for (const [maxTokens, expected] of [
      [32_000, 32_000],
      [8000, 24_000]
    ] as const) {
      const { body } = yield* write({ generation: { maxTokens }, providerOptions: { anthropic: { thinking } } })
      assert.strictEqual(body.max_tokens, expected)
    }
  })
)

function hear(...events: readonly object[]): readonly LLMEvent[] {
  const answer = new StreamLifecycle()
  const { step, end } = anthropicMessages.read(answer, { model } as unknown as ProtocolRequest)
  for (const event of events) step(event)
  end?.()
  return answer.takeEvents()
}
const block = (index: number, content_block: object, ...deltas: readonly object[]) => [
  { type: "content_block_start", index, content_block },
  ...deltas.map((delta) => ({ type: "content_block_delta", index, delta })),
  { type: "content_block_stop", index }
]
const ended = (stop_reason: string, usage = {}) => ({ type: "message_delta", delta: { stop_reason }, usage })

it.effect("sends an earlier answer back exactly as it was received", () =>
  Effect.gen(function* () {
    const search = { type: "server_tool_use", id: "srvtoolu_1", name: "web_search", input: { query: "白鹭" } }
    const found = [{ type: "web_search_result", url: "https://birds.test", encrypted_content: "e1" }]
    const failed = { type: "web_fetch_tool_result_error", error_code: "unavailable" }
    const events = hear(
      {
        type: "message_start",
        message: { usage: { input_tokens: 5, cache_read_input_tokens: 100, output_tokens: 1 } }
      },
      ...block(
        0,
        { type: "thinking", thinking: "", signature: "" },
        { type: "thinking_delta", thinking: "A bird." },
        { type: "signature_delta", signature: "s1" }
      ),
      ...block(1, { type: "thinking", thinking: "" }, { type: "signature_delta", signature: "s2" }),
      ...block(2, { type: "redacted_thinking", data: "r1" }),
      ...block(3, { ...search, input: {} }, { type: "input_json_delta", partial_json: '{"query":"白鹭"}' }),
      ...block(4, { type: "web_search_tool_result", tool_use_id: "srvtoolu_1", content: found }),
      ...block(5, { type: "web_fetch_tool_result", tool_use_id: "srvtoolu_2", content: failed }),
      ...block(6, { type: "text", text: "" }, { type: "text_delta", text: "An egret." }),
      ...block(7, { type: "tool_use", id: "toolu_1", name: "read", input: { path: "a" } }),
      ended("tool_use", { output_tokens: 20, cache_read_input_tokens: null })
    )
    const { message, usage, finishReason } = events.reduce(reduceResponseState, emptyResponse)
    assert.strictEqual(finishReason, "tool-calls")
    assert.deepInclude(usage, { inputTokens: 105, nonCachedInputTokens: 5, outputTokens: 20, totalTokens: 125 })

    const unsigned: Message = { role: "assistant", content: [{ type: "reasoning", text: "Broken off" }] }
    const { body } = yield* write({ messages: [unsigned, message] })
    assert.deepStrictEqual(body.messages, [
      {
        role: "assistant",
        content: [
          { type: "thinking", thinking: "A bird.", signature: "s1" },
          { type: "thinking", thinking: "", signature: "s2" },
          { type: "redacted_thinking", data: "r1" },
          search,
          { type: "web_search_tool_result", tool_use_id: "srvtoolu_1", content: found },
          { type: "web_fetch_tool_result", tool_use_id: "srvtoolu_2", content: failed },
          { type: "text", text: "An egret." },
          { type: "tool_use", id: "toolu_1", name: "read", input: { path: "a" } }
        ]
      }
    ])
  })
)

it.each<[stopReason: string, reason: FinishReason]>([
  ["end_turn", "stop"],
  ["max_tokens", "length"],
  ["refusal", "content-filter"],
  ["pause_turn", "tool-calls"]
])("reads the stop reason %s", (stopReason, reason) => {
  assert.deepInclude(hear(ended(stopReason), { type: "message_stop" }).at(-1), { type: "finish", reason })
})
