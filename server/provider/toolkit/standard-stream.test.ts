/*
 * Plays hand-written server answers to real toolkit packages and compares what the toolkit reads
 * with one expected string. No network is used: `hear` wraps a fetch function that returns a
 * prepared response in `withStandardEvents`, lets a package parse the result, and flattens the
 * events from `toEvents`. The tables cover odd but usable answers, broken ones and errors, first
 * for Chat Completions and then for Anthropic's protocol. The remaining tests cover a connection
 * that stays open and errors that a package alone would miss or that arrive as plain JSON.
 */
import { createAlibaba } from "@ai-sdk/alibaba"
import { createAnthropic } from "@ai-sdk/anthropic"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import type { LanguageModelV4 } from "@ai-sdk/provider"
import { createOpenRouter } from "@openrouter/ai-sdk-provider"
import { assert, it } from "vitest"
import { toEvents } from "#server/provider/toolkit/events.ts"
import { withStandardEvents } from "#server/provider/toolkit/standard-stream.ts"

/**
 * The finish reason stays null until the last chunk, as in `half`, while `rest` carries both text
 * and "stop".
 */
const said = (delta: object, finish_reason: string | null = null) => ({ choices: [{ delta, finish_reason }] })
const half = said({ content: "白" })
const rest = said({ content: "鹭" }, "stop")
/**
 * All pieces given to one call end up in the same chunk, so a case can put two pieces of one tool
 * call side by side.
 */
const calls = (...tool_calls: readonly object[]) => said({ tool_calls })

/**
 * The part of the packages' factories that `hear` needs, so that the same steps run with each of
 * them.
 */
type Maker = (settings: { baseURL: string; apiKey: string; fetch: typeof fetch }) => (id: string) => LanguageModelV4
const compatible: Maker = (settings) => createOpenAICompatible({ name: "lab", ...settings })

/** Returns the texts, tool calls and finish reason that the toolkit reads from an answer. */
async function hear(chunks: readonly (object | "[DONE]")[], make = compatible, body?: ReadableStream) {
  // "[DONE]" is written bare, because it is not JSON and quotes would change it. The blank line
  // ends each event.
  const text = chunks.map((chunk) => `data: ${chunk === "[DONE]" ? chunk : JSON.stringify(chunk)}\n\n`).join("")
  // The content type is deliberately not that of an event stream: `withStandardEvents` goes by
  // `"stream":true` in the request. A given `body` replaces the text made from the chunks.
  const response = new Response(body ?? text, { headers: { "content-type": "text/plain" } })
  // The package appends its own path to the base URL, and the ending of that path decides which
  // protocol's normaliser is used.
  const sdk = make({ baseURL: "http://lab/v1", apiKey: "k", fetch: withStandardEvents(async () => response) })
  const heard: string[] = []
  try {
    const { stream } = await sdk("m1").doStream({
      prompt: [{ role: "user", content: [{ type: "text", text: "你好" }] }]
    })
    for await (const event of toEvents(stream.getReader(), () => {})) {
      // Only three kinds of event are recorded. Reasoning therefore never shows in an expected
      // string, except by separating the texts around it.
      if (event.type === "text-delta") heard.push(event.text)
      if (event.type === "tool-call") heard.push(`${event.name} ${JSON.stringify(event.input)}`)
      if (event.type === "finish") heard.push(event.reason)
    }
  } catch (error) {
    // Failures at the start and in the middle of the stream both end here. What was heard before
    // stays in the list, which gives results such as "白 failed: 忙".
    heard.push(`failed: ${(error as Error).message}`)
  }
  // The space makes the borders between text events visible: "白 鹭" came as two events, "白鹭" as
  // one.
  return heard.join(" ")
}

// Without a finish reason, "[DONE]" counts as "stop" after text and as "tool-calls" after a call,
// but as an incomplete answer after mere reasoning. In the case with several texts, neighbours are
// joined to "白白", while `rest` stays separate because it also has a finish reason. The call is
// reported after all texts, and its presence turns "stop" into "tool-calls".
it.each<[what: string, chunks: readonly (object | "[DONE]")[], heard: string]>([
  [
    "token counts without choices",
    [half, rest, { choices: null, usage: { prompt_tokens: 1 } }, { usage: {} }],
    "白 鹭 stop"
  ],
  ["an empty error in every chunk", [half, rest].map((chunk) => ({ error: null, ...chunk })), "白 鹭 stop"],
  ["a whole message", [{ choices: [{ message: { content: "白鹭" }, finish_reason: "stop" }] }], "白鹭 stop"],
  ["an unknown role", [said({ role: "model", content: "白鹭" }, "stop")], "白鹭 stop"],
  [
    "pieces of a call without a function, and arguments that are not a string",
    [
      calls({ index: 0, id: "a", function: { name: "read", arguments: { n: 1 } } }),
      calls({ index: 0, id: "a" }, { index: 0, function: null }),
      said({}, "tool_calls")
    ],
    'read {"n":1} tool-calls'
  ],
  ["only an empty finish reason", [said({ content: "白" }, "")], "白 failed: The answer arrived incomplete"],
  ["[DONE] without a finish reason", [half, "[DONE]"], "白 stop"],
  [
    "[DONE] without a finish reason after a call outside of an array",
    [said({ tool_calls: { function: { name: "read", arguments: '{"n":1}' } } }), "[DONE]"],
    'read {"n":1} tool-calls'
  ],
  [
    "[DONE] without a finish reason after reasoning",
    [said({ reasoning_content: "嗯" }), "[DONE]"],
    "failed: The answer arrived incomplete"
  ],
  [
    "numbers as ids, and strings as numbers",
    [
      { ...calls({ index: "0", id: 4, function: { name: "read" } }), id: 17, created: "1766900000", model: 5 },
      { ...said({}, "tool_calls"), usage: { prompt_tokens: "12", prompt_tokens_details: { cached_tokens: "3" } } }
    ],
    "read {} tool-calls"
  ],
  [
    "several texts in one chunk, with reasoning and a call between them",
    [
      half,
      half,
      said({ content: null, reasoning_content: "嗯" }),
      half,
      calls({ index: 0, id: "a", function: { name: "read", arguments: "{}" } }),
      half,
      half,
      rest
    ],
    "白白 白 白白 鹭 read {} tool-calls"
  ],
  ["a success message in an event", [half, rest, { code: 0, message: "Success", usage: {} }], "白 鹭 stop"],
  ["a finish reason for censored content", [half, said({}, "sensitive")], "白 content-filter"],
  ...["insufficient_system_resource", "network_error"].map((reason): [string, readonly object[], string] => [
    `the finish reason "${reason}"`,
    [half, said({}, reason)],
    `白 failed: The provider ended the answer in an error: ${reason}`
  ]),
  [
    "llama.cpp's failure at a call that has not the expected form",
    [half, { error: { code: 500, message: "got exception: Unexpected empty grammar stack", type: "server_error" } }],
    '白 invalid {"error":"got exception: Unexpected empty grammar stack"} tool-calls'
  ],
  ["an error that is a string", [{ error: "余额不足" }], "failed: 余额不足"],
  ["an error without an error object", [half, { code: "Throttling", message: "请求过多" }], "白 failed: 请求过多"],
  [
    "an error in another field",
    [{ choices: null, base_resp: { status_code: 1008, status_msg: "insufficient balance" } }],
    "failed: insufficient balance"
  ]
])("reads Chat Completions with %s", async (_, chunks, expected) => assert.strictEqual(await hear(chunks), expected))

// The package turns the unfinished arguments into the input {}, so the call alone looks complete.
// Only the failure after it tells that the answer was cut off.
it("reports that an answer of OpenRouter broke off, although its package completes the call", async () => {
  // The arguments end in the middle of the JSON, and no finish reason follows.
  const half = calls({ index: 0, id: "a", type: "function", function: { name: "read", arguments: '{"n":' } })
  assert.strictEqual(await hear([half], createOpenRouter), "read {} failed: The answer arrived incomplete")
})

/**
 * Has no token counts, which the package must not miss.
 */
const begin = { type: "message_start", message: { id: "m" } }
/**
 * Returns the start, the delta and the stop of one block, in this order; a case below picks the
 * delta by its index 1. The block start names only its type and has no empty text.
 */
const words = (type: string, member: string, text: string) => [
  { type: "content_block_start", index: 0, content_block: { type } },
  { type: "content_block_delta", index: 0, delta: { type: `${type}_delta`, [member]: text } },
  { type: "content_block_stop", index: 0 }
]
/**
 * The finish reason comes first, so index 0 gives an ending without the message_stop event.
 */
const end = (stop_reason: string) => [{ type: "message_delta", delta: { stop_reason } }, { type: "message_stop" }]

// `toSpliced` puts the delta with "鹭" between the first delta and the stop of the block, so two
// deltas follow each other and must arrive as one text. Without message_stop, the end is added
// only if message_delta came last; that is why the case without a finish reason fails as
// incomplete.
it.each<[what: string, events: readonly object[], heard: string]>([
  [
    "no token counts, empty block starts and unknown events",
    [
      begin,
      { type: "heartbeat" },
      ...words("thinking", "thinking", "嗯"),
      ...words("text", "text", "白鹭"),
      ...end("end_turn")
    ],
    "白鹭 stop"
  ],
  [
    "several texts in one chunk",
    [begin, ...words("text", "text", "白").toSpliced(2, 0, words("text", "text", "鹭")[1]!), ...end("end_turn")],
    "白鹭 stop"
  ],
  ["no message_stop event", [begin, ...words("text", "text", "白鹭"), end("end_turn")[0]!], "白鹭 stop"],
  ["no finish reason", [begin, ...words("text", "text", "白")], "白 failed: The answer arrived incomplete"],
  [
    "a finish reason of another protocol",
    [begin, ...words("text", "text", "白"), ...end("network_error")],
    "白 failed: The provider ended the answer in an error: network_error"
  ],
  ["an error without a type", [begin, { error: { code: "1302", message: "速率限制" } }], "failed: 速率限制"]
])("reads Anthropic's protocol with %s", async (_, events, expected) =>
  assert.strictEqual(await hear(events, createAnthropic), expected)
)

// Both answers are complete, up to "[DONE]" and message_stop, because these ends start the timer
// that closes the stream.
it.each<[protocol: string, make: Maker, answer: string]>([
  ["Chat Completions", compatible, `data: ${JSON.stringify(rest)}\n\ndata: [DONE]\n\n`],
  [
    "Anthropic's protocol",
    createAnthropic,
    [begin, ...words("text", "text", "鹭"), ...end("end_turn")]
      .map((event) => `data: ${JSON.stringify(event)}\n\n`)
      .join("")
  ]
])("does not wait for a server of %s that leaves the connection open after the end", async (_, make, answer) => {
  // Sends the whole answer at once and never closes. Without the timer in the standardizer,
  // reading would not end and the test would run into its time limit.
  const open = new ReadableStream({ start: (server) => server.enqueue(Buffer.from(answer)) })
  // The list of chunks is empty because `open` is used as the body.
  assert.strictEqual(await hear([], make, open), "鹭 stop")
})

it("reports an error that the package doesn't recognise", async () => {
  // The error has a message but neither a type nor a code. The text before it must still be heard.
  assert.strictEqual(await hear([half, { error: { message: "忙" } }], createAlibaba), "白 failed: 忙")
})

it("reports an error that the stream contains as plain JSON", async () => {
  // There is no `data:` before the JSON and no line break after it, so it is not an event and can
  // only be noticed once the stream has ended.
  const plain = new Blob([JSON.stringify({ error: { message: "忙" } })]).stream()
  assert.strictEqual(await hear([], compatible, plain), "failed: 忙")
})
