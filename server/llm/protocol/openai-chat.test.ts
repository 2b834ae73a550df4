import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { compileRequest } from "#server/llm/client.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import { openAICompatible } from "#server/llm/facade/openai-compatible.ts"
import { LLM } from "#server/llm/llm.ts"
import type { ProtocolRequest } from "#server/llm/model.ts"
import { openAIChat } from "#server/llm/protocol/openai-chat.ts"
import { StreamLifecycle } from "#server/llm/protocol/stream-lifecycle.ts"

const model = openAICompatible.configure({ provider: "lab.one", baseURL: "http://lab.test/v1/" }).model("m1")

it.effect.each([
  ["deepseek-v4-pro", { reasoning_content: "" }],
  ["deepseek-flash", { reasoning_content: "" }],
  ["kimi-k2.6", { reasoning_content: " " }],
  ["kimi-for-coding", { reasoning_content: " " }],
  ["XiaomiMiMo/MiMo-V2.5-Pro", { reasoning_content: " " }],
  ["kimi-k2-0905-preview", {}],
  ["qwen3-max", {}]
] as const)("sends %s an earlier answer that has no reasoning", ([id, thinking]) =>
  Effect.gen(function* () {
    const facade = openAICompatible.configure({ baseURL: "http://lab.test" })
    const { call } = yield* compileRequest(
      LLM.request({ model: facade.model(id), messages: [{ role: "assistant", content: "好" }] })
    )
    assert.deepStrictEqual(JSON.parse(call.body).messages, [{ role: "assistant", content: "好", ...thinking }])
  })
)

it.effect.each([
  ["claude-sonnet-4-20250514", 32_000],
  ["anthropic/claude-opus-5.1", 32_000],
  ["claude-3-5-haiku-20241022", undefined],
  ["claude-haiku-3.5", undefined],
  ["anthropic.claude-v2:1", undefined],
  ["gpt-6-sol", undefined]
] as const)("keeps gateways from cutting the answers of %s", ([id, limit]) =>
  Effect.gen(function* () {
    const facade = openAICompatible.configure({ baseURL: "http://lab.test" })
    const { call } = yield* compileRequest(LLM.request({ model: facade.model(id), prompt: "好" }))
    assert.strictEqual(JSON.parse(call.body).max_tokens, limit)
  })
)

it.effect("translates a whole conversation into a request", () =>
  Effect.gen(function* () {
    const { call } = yield* compileRequest({
      model,
      cache: "auto",
      system: [
        { type: "text", text: "You know birds." },
        { type: "text", text: "It is Monday." }
      ],
      messages: [
        {
          role: "user",
          content: [
            { type: "text", text: "What is this?" },
            { type: "media", mediaType: "image/png", data: "data:image/png;base64,AAAA" }
          ]
        },
        {
          role: "assistant",
          content: [
            { type: "reasoning", text: "A bird." },
            {
              type: "tool-call",
              id: "c1",
              name: "read",
              input: { path: "白鹭.md" },
              providerMetadata: { lab: { thoughtSignature: "s1" } }
            }
          ]
        },
        {
          role: "tool",
          content: [
            {
              type: "tool-result",
              id: "c1",
              name: "read",
              result: {
                type: "content",
                value: [
                  { type: "text", text: "An egret:" },
                  { type: "file", uri: "data:image/png;base64,BBBB", mime: "image/png" }
                ]
              }
            }
          ]
        }
      ],
      tools: [{ name: "read", description: "Reads", inputSchema: { properties: { path: { type: "string" } } } }],
      toolChoice: { type: "tool", name: "read" },
      generation: { maxTokens: 100, temperature: 0 },
      providerOptions: { lab: { reasoningEffort: "high", enable_thinking: true } }
    })
    const mark = { cache_control: { type: "ephemeral" } }
    const image = (data: string) => ({ type: "image_url", image_url: { url: `data:image/png;base64,${data}` } })
    const args = JSON.stringify({ path: "白鹭.md" })
    assert.strictEqual(call.url, "http://lab.test/v1/chat/completions")
    assert.deepStrictEqual(JSON.parse(call.body), {
      model: "m1",
      messages: [
        {
          role: "system",
          content: [
            { type: "text", text: "You know birds." },
            { type: "text", text: "It is Monday.", ...mark }
          ]
        },
        { role: "user", content: [{ type: "text", text: "What is this?" }, image("AAAA")] },
        {
          role: "assistant",
          content: null,
          reasoning_content: "A bird.",
          tool_calls: [
            {
              id: "c1",
              type: "function",
              function: { name: "read", arguments: args },
              ...mark,
              extra_content: { google: { thought_signature: "s1" } }
            }
          ]
        },
        { role: "tool", tool_call_id: "c1", content: "An egret:\n[image/png]", ...mark },
        { role: "user", content: [image("BBBB")] }
      ],
      max_tokens: 100,
      temperature: 0,
      reasoning_effort: "high",
      enable_thinking: true,
      tools: [
        {
          type: "function",
          function: {
            name: "read",
            description: "Reads",
            parameters: { type: "object", properties: { path: { type: "string" } } }
          }
        }
      ],
      tool_choice: { type: "function", function: { name: "read" } },
      stream: true,
      stream_options: { include_usage: true }
    })
  })
)

function hear(...chunks: readonly (object | string)[]): readonly LLMEvent[] {
  const answer = new StreamLifecycle()
  const { step, end } = openAIChat.read(answer, { model } as unknown as ProtocolRequest)
  for (const chunk of chunks) step(chunk)
  end?.()
  return answer.takeEvents()
}
const delta = (delta: object, finish_reason: string | null = null) => ({ choices: [{ delta, finish_reason }] })
const calls = (...tool_calls: readonly object[]) => delta({ tool_calls })

it.each<[string, readonly object[], readonly unknown[]]>([
  [
    "the same index for every call",
    [
      calls({ index: 0, id: "a", function: { name: "read", arguments: '{"n":1}' } }),
      calls({ index: 0, id: "b", function: { name: "grep", arguments: '{"n":2}' } })
    ],
    [
      ["read", { n: 1 }],
      ["grep", { n: 2 }]
    ]
  ],
  [
    "the same identifier for every call",
    [0, 1].map((index) => calls({ index, id: "a", function: { name: "read", arguments: `{"n":${index}}` } })),
    [
      ["read", { n: 0 }],
      ["read", { n: 1 }]
    ]
  ],
  [
    "no index, and the name in every piece",
    [
      calls({ id: "a", function: { name: "read", arguments: '{"n"' } }),
      calls({ id: "a", function: { name: "read", arguments: ":1}" } })
    ],
    [["read", { n: 1 }]]
  ],
  [
    "an empty object first",
    ["{}", '{"n":', "1}"].map((input) => calls({ index: 0, id: "a", function: { name: "read", arguments: input } })),
    [["read", { n: 1 }]]
  ],
  ["no id", [calls({ index: 0, id: "", function: { name: "read" } })], [["read", {}]]],
  [
    "arguments that are encoded twice",
    [calls({ index: 0, id: "a", function: { name: "read", arguments: JSON.stringify('{"n":1}') } })],
    [["read", { n: 1 }]]
  ],
  [
    "arguments that are not JSON",
    [calls({ index: 0, id: "a", function: { name: "read", arguments: "{n" } })],
    [["read", "{n"]]
  ]
])("reads tool calls from servers that send %s", (_, chunks, expected) => {
  const events = hear(...chunks, delta({}, "stop"))
  const heard = events.flatMap((event) => (event.type === "tool-call" ? [[event.name, event.input]] : []))
  assert.deepStrictEqual(heard, expected)
  assert.deepInclude(events.at(-1), { type: "finish", reason: "tool-calls" })
})

it("finishes at [DONE] without a finish reason if there was text, and reads token counts that are strings", () => {
  const usage = { prompt_tokens: "12", completion_tokens: "3" }
  const last = hear({ ...delta({ content: "白鹭" }), usage }, "[DONE]").at(-1)
  assert.containSubset(last, { type: "finish", reason: "stop", usage: { inputTokens: 12, totalTokens: 15 } })
  assert.notInclude(JSON.stringify(hear(delta({ reasoning: "嗯" }), "[DONE]")), "finish")
  assert.notInclude(JSON.stringify(hear(delta({ content: "白" }))), "finish")
})

it("starts a new block whenever reasoning and text alternate", () => {
  const content = [
    { type: "thinking", thinking: [{ type: "text", text: "Hm." }] },
    { type: "text", text: "Yes." }
  ]
  const events = hear(delta({ reasoning: "So?" }), delta({ content: "No." }), delta({ content }, "end_turn"))
  assert.deepStrictEqual(
    events.flatMap((event) => ("text" in event ? event.text : event.type)).join(" "),
    "reasoning-start So? reasoning-end text-start No. text-end reasoning-start Hm. reasoning-end text-start Yes. text-end " +
      "step-finish finish"
  )
  assert.deepInclude(events.at(-1), { reason: "stop" })
})
