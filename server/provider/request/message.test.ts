import type { ModelMessage } from "ai"
import { assert, describe, it } from "vitest"
import { toSystemReminder } from "#server/config/prompt-text.ts"
import { fromCataloxModel } from "#server/provider/catalox/record.ts"
import { message } from "#server/provider/request/message.ts"

const model = (npm: string, id: string, providerID = "p") =>
  fromCataloxModel({ id: providerID, name: "P", npm }, { id, name: id, limit: { context: 0, output: 0 } })
const plain = model("@ai-sdk/openai-compatible", "qwen")
const seeing = {
  ...plain,
  capabilities: { ...plain.capabilities, input: { ...plain.capabilities.input, image: true } }
}

it("the path of an attached picture stands before it, unless it was pasted", () => {
  const picture = { type: "file" as const, mediaType: "image/png", data: { type: "data" as const, data: "AAAA" } }
  const pasted = { ...picture, filename: "image.png" }
  const chosen = { ...picture, filename: "/论文/图一.png" }
  const [converted] = message([{ role: "user", content: [pasted, chosen] }], seeing, {})
  assert.deepStrictEqual(converted?.content, [
    pasted,
    { type: "text", text: "The user attached /论文/图一.png:" },
    chosen
  ])
})

describe("unreadable content", () => {
  const cases = [
    [
      "application/pdf",
      "论文.pdf",
      'ERROR: Cannot read "论文.pdf" (this model does not support pdf input). Inform the user.'
    ],
    ["image/png", "", "ERROR: Cannot read image (this model does not support image input). Inform the user."],
    ["application/zip", "a.zip", undefined]
  ] as const
  it.each(cases)("of type %s is replaced by a message if the model doesn't support it", (mediaType, filename, text) => {
    const file = { type: "file" as const, mediaType, filename, data: { type: "data" as const, data: "AAAA" } }
    const [converted] = message([{ role: "user", content: [file] }], plain, {})
    assert.deepStrictEqual(converted?.content, [
      text === undefined ? file : { type: "text", text: toSystemReminder(text) }
    ])
  })

  it("is replaced: an empty picture, and half of a surrogate pair", () => {
    const empty = { type: "file" as const, mediaType: "image/png", data: { type: "data" as const, data: "" } }
    const output = { type: "text" as const, value: "\ud83e" }
    const converted = message(
      [
        { role: "user", content: [empty, { type: "image", image: "data:image/png;base64," }] },
        { role: "tool", content: [{ type: "tool-result", toolCallId: "c", toolName: "read", output }] }
      ],
      seeing,
      {}
    )
    assert.match(JSON.stringify(converted[0]), /(empty or corrupted.*){2}/)
    assert.include(JSON.stringify(converted[1]), "\ufffd")
  })
})

describe("cache marks", () => {
  const conversation: readonly ModelMessage[] = [
    ...["a", "b", "c"].map((content) => ({ role: "system" as const, content })),
    ...["d", "e", "f"].map((text) => ({
      role: "user" as const,
      content: [
        { type: "text" as const, text: "" },
        { type: "text" as const, text }
      ]
    }))
  ]
  const marked = (target: object | undefined) => target !== undefined && "providerOptions" in target
  /** Where the marks are: "a" means on the message, "f+" on its last part. */
  const marks = (npm: string, id: string, providerID?: string, options = {}) =>
    message(conversation, model(npm, id, providerID), options).flatMap(({ content, ...told }) => {
      const last = typeof content === "string" ? undefined : (content.at(-1) as { text: string })
      const name = last?.text ?? content
      return marked(told) ? [name] : marked(last) ? [`${name}+`] : []
    })

  it.each([
    ["are on messages for Anthropic", marks("@ai-sdk/anthropic", "claude-5", "anthropic"), ["a", "b", "e", "f"]],
    ["are on parts for Claude behind a proxy", marks("@ai-sdk/openai-compatible", "claude-5"), ["a", "b", "e+", "f+"]],
    ["are missing if the package sets them", marks("@ai-sdk/anthropic", "claude-5", "p", { cacheControl: {} }), []],
    ["are set for every model of Alibaba", marks("@ai-sdk/alibaba", "qwen"), ["a", "b", "e+", "f+"]],
    ["are missing if the gateway sets them", marks("@ai-sdk/gateway", "anthropic/claude-5"), []],
    ["are missing for other models", marks("@ai-sdk/openai", "gpt-5"), []]
  ])("%s", (_, found, expected) => assert.deepStrictEqual(found, expected))
})

it("marks the last prompt and the last result for OpenRouter, which sends no marks with answers", () => {
  const call = { toolCallId: "c", toolName: "read" }
  const output = { type: "text" as const, value: "" }
  const conversation: readonly ModelMessage[] = [
    { role: "user", content: [{ type: "text", text: "a" }] },
    { role: "assistant", content: [{ type: "tool-call", ...call, input: {} }] },
    { role: "tool", content: [{ type: "tool-result", ...call, output }] }
  ]
  const sent = message(conversation, model("@openrouter/ai-sdk-provider", "anthropic/claude-5"), {})
  const isMarked = sent.map((one) => JSON.stringify(one).includes("cacheControl"))
  assert.deepStrictEqual(isMarked, [true, false, true])
})

it("removes ids that the provider doesn't know", () => {
  const openai = { itemId: "rs_1", reasoningEncryptedContent: "x" }
  const call = { type: "tool-call" as const, toolCallId: "functions.read:0", toolName: "read", input: {} }
  const said: readonly ModelMessage[] = [
    { role: "assistant", content: [{ type: "reasoning", text: "", providerOptions: { openai } }, call] }
  ]
  const convertedContent = (npm: string, id: string, options = {}) =>
    message(said, model(npm, id), options)[0]?.content as any[]

  const forgotten = { openai: { reasoningEncryptedContent: "x" } }
  assert.deepStrictEqual(convertedContent("@ai-sdk/openai", "gpt-5")[0].providerOptions, forgotten)
  assert.deepStrictEqual(convertedContent("@ai-sdk/openai", "gpt-5", { store: true })[0].providerOptions, { openai })
  const [renamed] = message(said, model("@ai-sdk/azure", "gpt-5", "openai"), {})[0]!.content as any[]
  assert.deepStrictEqual(renamed.providerOptions, { azure: forgotten.openai })
  assert.strictEqual(convertedContent("@ai-sdk/openai", "gpt-5")[1].toolCallId, "functions.read:0")
  assert.strictEqual(convertedContent("@ai-sdk/anthropic", "claude-5")[1].toolCallId, "functions_read_0")
})
