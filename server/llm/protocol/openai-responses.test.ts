import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { compileRequest } from "#server/llm/client.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import { azure } from "#server/llm/facade/azure.ts"
import { openAI } from "#server/llm/facade/openai.ts"
import type { LLMRequest, ProtocolRequest } from "#server/llm/model.ts"
import { openAIResponses } from "#server/llm/protocol/openai-responses.ts"
import { StreamLifecycle } from "#server/llm/protocol/stream-lifecycle.ts"
import { emptyResponse, reduceResponseState } from "#server/llm/response.ts"

const image = { type: "media" as const, mediaType: "image/png", data: "AAAA" }
const conversation: Omit<LLMRequest, "model"> = {
  cache: "auto",
  system: [
    { type: "text", text: "You know birds." },
    { type: "text", text: "It is Monday." }
  ],
  messages: [
    { role: "user", content: [{ type: "text", text: "What is this?" }, image] },
    {
      role: "assistant",
      content: [
        { type: "reasoning", text: "A bird.", providerMetadata: { openai: { reasoningEncryptedContent: "e1" } } },
        { type: "text", text: "Let me see.", providerMetadata: { openai: { itemId: "msg_1", phase: "commentary" } } },
        { type: "tool-call", id: "c1", name: "read", input: { path: "白鹭.md" } }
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
  providerOptions: {
    openai: { store: false, forceReasoning: true, reasoningEffort: "high", textVerbosity: "low", promptCacheKey: "s1" }
  }
}
const parameters = { type: "object", properties: { path: { type: "string" } } }
const args = JSON.stringify({ path: "白鹭.md" })

it.effect("translates a whole conversation into a request", () =>
  Effect.gen(function* () {
    const { call } = yield* compileRequest({
      ...conversation,
      model: openAI.configure({ apiKey: "k" }).responses("gpt-5")
    })
    assert.strictEqual(call.url, "https://api.openai.com/v1/responses")
    const body = {
      model: "gpt-5",
      input: [
        { role: "system", content: "You know birds.\n\nIt is Monday." },
        {
          role: "user",
          content: [
            { type: "input_text", text: "What is this?" },
            { type: "input_image", image_url: "data:image/png;base64,AAAA" }
          ]
        },
        { type: "reasoning", summary: [{ type: "summary_text", text: "A bird." }], encrypted_content: "e1" },
        { role: "assistant", content: [{ type: "output_text", text: "Let me see." }], phase: "commentary" },
        { type: "function_call", call_id: "c1", name: "read", arguments: args },
        {
          type: "function_call_output",
          call_id: "c1",
          output: [
            { type: "input_text", text: "An egret:" },
            { type: "input_image", image_url: "data:image/png;base64,BBBB" }
          ]
        }
      ],
      max_output_tokens: 100,
      store: false,
      prompt_cache_key: "s1",
      reasoning: { effort: "high", summary: "auto" },
      text: { verbosity: "low" },
      include: ["reasoning.encrypted_content"],
      tools: [{ type: "function", name: "read", description: "Reads", parameters, strict: false }],
      tool_choice: { type: "function", name: "read" }
    }
    assert.deepStrictEqual(JSON.parse(call.body), { ...body, stream: true })
    const overSocket = yield* compileRequest({
      ...conversation,
      model: openAI.configure({}).responsesWebSocket("gpt-5")
    })
    assert.deepStrictEqual(JSON.parse(overSocket.call.body), { type: "response.create", ...body })
  })
)

it.effect("sends Azure no fields that only other Chat Completions servers know", () =>
  Effect.gen(function* () {
    const model = azure.configure({ resourceName: "lab", apiVersion: "preview", apiKey: "k" }).chat("gpt-5")
    const { call } = yield* compileRequest({ ...conversation, model })
    assert.strictEqual(call.url, "https://lab.openai.azure.com/openai/v1/chat/completions?api-version=preview")
    assert.strictEqual(call.headers["api-key"], "k")
    const picture = (data: string) => ({ type: "image_url", image_url: { url: `data:image/png;base64,${data}` } })
    assert.deepStrictEqual(JSON.parse(call.body), {
      model: "gpt-5",
      messages: [
        { role: "system", content: "You know birds.\n\nIt is Monday." },
        { role: "user", content: [{ type: "text", text: "What is this?" }, picture("AAAA")] },
        {
          role: "assistant",
          content: "Let me see.",
          tool_calls: [{ id: "c1", type: "function", function: { name: "read", arguments: args } }]
        },
        { role: "tool", tool_call_id: "c1", content: "An egret:\n[image/png]" },
        { role: "user", content: [picture("BBBB")] }
      ],
      max_completion_tokens: 100,
      store: false,
      prompt_cache_key: "s1",
      reasoning_effort: "high",
      verbosity: "low",
      tools: [{ type: "function", function: { name: "read", description: "Reads", parameters } }],
      tool_choice: { type: "function", function: { name: "read" } },
      stream: true,
      stream_options: { include_usage: true }
    })
  })
)

function hearStored(store: boolean, events: readonly object[]): readonly LLMEvent[] {
  const answer = new StreamLifecycle()
  const { step } = openAIResponses.read(answer, {
    providerOptions: { openai: { store } }
  } as unknown as ProtocolRequest)
  for (const event of events) step(event)
  return answer.takeEvents()
}
const hear = (...events: readonly object[]) => hearStored(false, events)
function item(when: "added" | "done", type: string, members: object, output_index = 0) {
  return { type: `response.output_item.${when}`, output_index, item: { type, ...members } }
}
const completed = { type: "response.completed", response: { incomplete_details: null } }

/** The events of a reasoning item with two paragraphs. As with some servers, `item_id` differs in every event. */
function thought(encrypted_content: string | null) {
  const at = { output_index: 0, item_id: crypto.randomUUID() }
  return [
    item("added", "reasoning", { id: "rs_0" }),
    { type: "response.reasoning_summary_part.added", ...at, summary_index: 0 },
    { type: "response.reasoning_summary_text.delta", ...at, summary_index: 0, delta: "One." },
    { type: "response.reasoning_summary_part.done", ...at, summary_index: 0 },
    { type: "response.reasoning_summary_text.delta", ...at, summary_index: 1, delta: "Two." },
    item("done", "reasoning", { id: "rs_1", encrypted_content })
  ]
}
const search = item("done", "web_search_call", { id: "ws_1", status: "completed", action: { query: "egret" } }, 1)
const summary = [
  { type: "summary_text", text: "One." },
  { type: "summary_text", text: "Two." }
]

it.each<[what: string, store: boolean, heard: readonly object[], expected: readonly object[]]>([
  [
    "reasoning with its encrypted content",
    false,
    thought("e1"),
    [{ type: "reasoning", summary, encrypted_content: "e1" }]
  ],
  ["stored reasoning by its id", true, thought(null), [{ type: "item_reference", id: "rs_0" }]],
  ["no reasoning that was neither stored nor encrypted", false, thought(null), []],
  ["no reasoning that was interrupted", false, thought("e1").slice(0, -1), []],
  ["a stored search by its id", true, [search], [{ type: "item_reference", id: "ws_1" }]],
  ["no search that was not stored", false, [search], []]
])("sends back %s", (_, store, heard, expected) => {
  const { message } = hearStored(store, heard).reduce(reduceResponseState, emptyResponse)
  const request = {
    model: {},
    system: [],
    messages: [message],
    tools: [],
    generation: {},
    providerOptions: { openai: { store } }
  }
  const { input } = openAIResponses.body(request as unknown as ProtocolRequest) as { readonly input: unknown }
  assert.deepStrictEqual(input, expected)
})

it("ends a paragraph when it is done if the answer is stored, otherwise when the next one begins", () => {
  const untilDone = thought("e1").slice(0, 4)
  assert.deepInclude(hearStored(true, untilDone).at(-1), { type: "reasoning-end", id: "rs_0:0" })
  assert.deepInclude(hearStored(false, untilDone).at(-1), { type: "reasoning-delta", id: "rs_0:0" })
  const providerMetadata = { openai: { itemId: "rs_0", reasoningEncryptedContent: "e1" } }
  assert.deepStrictEqual(hear(...thought("e1")).at(-1), { type: "reasoning-end", id: "rs_0:1", providerMetadata })
})

it("reports a tool that the provider ran as a call and its result", () => {
  const call = {
    id: "ws_1",
    name: "web_search",
    providerExecuted: true,
    providerMetadata: { openai: { itemId: "ws_1" } }
  }
  assert.deepStrictEqual(hear(search, completed).slice(0, 2), [
    { type: "tool-call", ...call, input: { action: { query: "egret" } } },
    { type: "tool-result", ...call, result: { type: "json", value: { status: "completed" } } }
  ])
})

const text = { type: "response.output_text.delta", output_index: 0, delta: "Yes" }
const refusal = { type: "response.refusal.delta", output_index: 0, delta: "No" }
const call = item("done", "function_call", { id: "fc_1", call_id: "c1", name: "read", arguments: "{}" }, 1)
const incomplete = (reason: string) => ({ type: "response.incomplete", response: { incomplete_details: { reason } } })
const failed = { type: "provider-error", retryable: true }

it.each<[what: string, heard: readonly object[], expected: object]>([
  ["an answer", [text, completed], { reason: "stop" }],
  ["a call", [text, call, completed], { reason: "tool-calls" }],
  ["a refusal", [refusal, completed], { reason: "content-filter" }],
  ["a refusal and a call", [refusal, call, completed], { reason: "tool-calls" }],
  ["a full answer", [text, incomplete("max_output_tokens")], { reason: "length" }],
  ["a filtered answer", [text, incomplete("content_filter")], { reason: "content-filter" }],
  ["an error", [text, { type: "error", code: "server_error", message: "Full" }], { ...failed, message: "Full" }],
  [
    "an error inside an error event",
    [{ type: "error", status: 500, error: { message: "Full" } }],
    { ...failed, message: "Full" }
  ],
  ["a gateway's error", [{ error: { message: "Full" } }], { ...failed, message: "Full" }],
  [
    "a failure",
    [{ type: "response.failed", response: { error: { code: "insufficient_quota", message: "Pay" } } }],
    { ...failed, message: "Pay", retryable: false }
  ],
  ["a failure without a message", [{ type: "response.failed", response: { error: null } }], failed],
  [
    "an overflow",
    [{ type: "error", code: "context_length_exceeded", message: "Long" }],
    { classification: "context-overflow", retryable: false }
  ]
])("ends the answer after %s", (_, heard, expected) => {
  assert.deepInclude(hear(...heard).at(-1), expected)
})
