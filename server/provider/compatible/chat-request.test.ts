/*
 * Compares whole wire objects, so a field too many or too few fails a case just as a wrong value
 * does. Small builders make the message parts, and a table sets each message beside the objects
 * expected for it, converted as a conversation of one message. Two further tests cover the input
 * that makes the conversion throw, and the tools, where a provider tool is dropped with a warning
 * instead of an error.
 */
import type { LanguageModelV4Message } from "@ai-sdk/provider"
import { assert, it } from "vitest"
import { chatMessages, chatTools } from "#server/provider/compatible/chat-request.ts"

const text = (text: string) => ({ type: "text" as const, text })
const thought = (text: string) => ({ type: "reasoning" as const, text })
const copilot = (fields: Record<string, string>) => ({ providerOptions: { copilot: fields } })
/**
 * JSON.stringify leaves the Chinese characters unescaped, so `wireCall` holds them as they are.
 * Its arguments are a string, not an object.
 */
const call = { type: "tool-call" as const, toolCallId: "c", toolName: "read", input: { path: "论文.md" } }
const wireCall = { id: "c", type: "function", function: { name: "read", arguments: '{"path":"论文.md"}' } }
const result = { type: "tool-result" as const, toolCallId: "c", toolName: "read" }
/**
 * The bytes 1, 2, 3 are "AQID" in base64, which ends the data URL expected below.
 */
const bytes = { type: "data" as const, data: new Uint8Array([1, 2, 3]) }

it.each<readonly [what: string, message: LanguageModelV4Message, wire: readonly object[]]>([
  [
    "one text, with its fields",
    { role: "user", content: [{ ...text("你好"), ...copilot({ mark: "m" }) }] },
    [{ role: "user", content: "你好", mark: "m" }]
  ],
  [
    "pictures",
    {
      role: "user",
      content: [
        text("看"),
        { type: "file", mediaType: "image/*", data: bytes },
        { type: "file", mediaType: "image/png", data: { type: "url", url: new URL("https://lab.test/a.png") } }
      ]
    },
    [
      {
        role: "user",
        content: [
          text("看"),
          { type: "image_url", image_url: { url: "data:image/jpeg;base64,AQID" } },
          { type: "image_url", image_url: { url: "https://lab.test/a.png" } }
        ]
      }
    ]
  ],
  [
    "no reasoning without a token",
    { role: "assistant", content: [thought("嗯"), text("一"), text("二")] },
    [{ role: "assistant", content: "一二" }]
  ],
  [
    "the last reasoning with the first token",
    {
      role: "assistant",
      content: [
        thought("先"),
        thought("后"),
        { ...thought(""), ...copilot({ reasoningOpaque: "1" }) },
        { ...call, ...copilot({ reasoningOpaque: "2" }) }
      ]
    },
    [{ role: "assistant", content: null, tool_calls: [wireCall], reasoning_text: "后", reasoning_opaque: "1" }]
  ],
  [
    "results",
    {
      role: "tool",
      content: [
        { ...result, output: { type: "error-text", value: "没有" } },
        { type: "tool-approval-response", approvalId: "a", approved: false },
        { ...result, output: { type: "execution-denied" } },
        { ...result, output: { type: "json", value: { a: 1 } } }
      ]
    },
    ["没有", "Tool execution denied.", '{"a":1}'].map((content) => ({ role: "tool", tool_call_id: "c", content }))
  ]
])("sends %s", (_, message, wire) => assert.deepStrictEqual(chatMessages([message]), wire))

it("refuses unsupported files, roles and tool choices", () => {
  const pdf = { type: "file" as const, mediaType: "application/pdf", data: bytes }
  assert.throws(() => chatMessages([{ role: "user", content: [pdf] }]), /file part media type application\/pdf/)
  // The casts here and below let through values that the types exclude, so that the checks at run
  // time are reached.
  assert.throws(() => chatMessages([{ role: "robot" } as never]), "Unsupported role: robot")
  // The list of tools must not be empty here, because without tools `chatTools` returns before it
  // looks at the choice.
  assert.throws(() => chatTools({ tools: [search], toolChoice: { type: "any" } as never }), /tool choice type: any/)
})

/**
 * The test above can use this constant because its callback runs only after the whole module has
 * been evaluated.
 */
const search = { type: "provider", id: "openai.web_search", name: "search", args: {} } as const

it("sends only function tools, and warns about others", () => {
  const toolChoice = { type: "tool", toolName: "read" } as const
  // Without tools the choice is dropped as well, even though it names one.
  assert.deepStrictEqual(chatTools({ tools: [], toolChoice }), { warnings: [] })
  // The list has an entry but no function tool, so an empty array is sent and the choice is still
  // converted.
  assert.deepStrictEqual(chatTools({ tools: [search], toolChoice }), {
    tools: [],
    tool_choice: { type: "function", function: { name: "read" } },
    warnings: [{ type: "unsupported", feature: "tool type: provider" }]
  })
})
