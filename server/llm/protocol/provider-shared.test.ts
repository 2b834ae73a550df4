/*
 * Tests the shared media check directly, and the handling of system updates, tool results and
 * unsupported content through compiled requests. The compiled body is parsed from its JSON, so
 * assertions see what is serialized rather than the objects that a protocol builds. Tables run the
 * same conversation through several protocols, whose expected shapes differ. The fixtures between
 * the tests are shared by those that follow them.
 */
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { compileRequest } from "#server/llm/client.ts"
import { amazonBedrock } from "#server/llm/facade/amazon-bedrock.ts"
import { anthropic } from "#server/llm/facade/anthropic.ts"
import { google } from "#server/llm/facade/google.ts"
import { openAI } from "#server/llm/facade/openai.ts"
import { LLM, type RequestInput } from "#server/llm/llm.ts"
import { Message, type MessageInput, ToolCallPart, ToolResultPart } from "#server/llm/message.ts"
import type { Model } from "#server/llm/model.ts"
import { MAX_MEDIA_DECODED_BYTES, validateMedia } from "#server/llm/protocol/provider-shared.ts"
import { IMAGE_MIMES } from "#server/runtime/file/media-type.ts"

/**
 * The capitals are deliberate input: types are compared in lower case, but error messages repeat
 * the type as it was given.
 */
const png = (data: string | Uint8Array) => validateMedia("Chat", { mediaType: "image/PNG", data }, IMAGE_MIMES)

// "AQ==" encodes the single byte 1, so all three forms must produce the same data URL.
it("accepts a picture as bytes, base64 and data URL, up to the size limit", () => {
  for (const data of [new Uint8Array([1]), "AQ==", "data:image/png;base64,AQ=="]) {
    assert.strictEqual(png(data).dataUrl, "data:image/png;base64,AQ==")
  }
  // Exactly at the limit: 20971520 bytes make 27962028 base64 characters, which is also below the
  // encoded limit of 29360128.
  assert.lengthOf(png(Buffer.alloc(MAX_MEDIA_DECODED_BYTES).toString("base64")).bytes, MAX_MEDIA_DECODED_BYTES)
})

// Rows differ in the check that stops them. "AA" fails on its length, whereas the web address has
// 20 characters, a multiple of 4, and fails on its characters. "AR==" decodes to the byte 1, which
// encodes back to "AQ==", so it isn't canonical. The data comes from functions, so the large
// values are built only when their test runs.
it.each<[message: string, data: () => string | Uint8Array]>([
  ["Chat media type image/PNG does not match data URL type image/jpeg", () => "data:image/jpeg;base64,AAAA"],
  ["Chat media data URL must contain valid base64", () => "data:image/png,AAAA"],
  ["Chat media must contain valid base64", () => "AA"],
  ["Chat media must contain valid base64", () => "http://a.test/a.png?"],
  ["Chat media must contain canonical base64", () => "AR=="],
  ["Chat media exceeds the 20971520 byte decoded limit", () => new Uint8Array(21 << 20)],
  ["Chat media exceeds the 29360128 byte encoded limit", () => "A".repeat(29 << 20)]
])("refuses: %s", (message, data) => void assert.throws(() => png(data()), message))

const bodyOf = (input: RequestInput) =>
  Effect.map(compileRequest(LLM.request(input)), ({ call }) => JSON.parse(call.body))
const claude = anthropic.model("m1")
const bedrock = amazonBedrock.configure({ apiKey: "k" }).model("m1")
/**
 * Has to match the output of `wrappedSystemUpdate` character for character.
 */
const news = "<system-update>\nIt is Monday.\n</system-update>"
const update = Message.system("It is Monday.")
/**
 * Leaves `type` out entirely if none is given, because a strict deep comparison would tell an
 * undefined member from a missing one.
 */
const said = (type?: string) => ["Hi", news].map((text) => ({ ...(type && { type }), text }))

it.effect.each<[name: string, model: Model, member: string, expected: readonly object[]]>([
  ["Messages", claude, "messages", [{ role: "user", content: said("text") }]],
  ["Converse", bedrock, "messages", [{ role: "user", content: said() }]],
  ["Chat", openAI.chat("m1"), "messages", [{ role: "user", content: `Hi\n${news}` }]],
  ["Responses", openAI.responses("m1"), "input", [{ role: "user", content: said("input_text") }]],
  ["Gemini", google.model("m1"), "contents", said().map((part) => ({ role: "user", parts: [part] }))]
])("%s: sends system updates as the user, and no tools when none may be called", ([, model, member, expected]) =>
  Effect.gen(function* () {
    // One tool is defined although none may be called, so the test covers the removal of the
    // definitions as well as the choice.
    const tools = [{ name: "read", description: "Reads", inputSchema: {} }]
    const body = yield* bodyOf({ model, messages: [Message.user("Hi"), update], tools, toolChoice: "none" })
    assert.deepStrictEqual(body[member], expected)
    // Searches the whole body, so neither the messages nor the tool's name and description may
    // contain the word "tool".
    assert.notMatch(JSON.stringify(body), /tool/i)
  })
)

const call = (id: string) => ToolCallPart.make({ id, name: "read", input: {} })
const picture = { type: "file" as const, uri: "data:image/png;base64,AAAA", mime: "image/png" }
const shown = (id: string) =>
  Message.tool(ToolResultPart.make({ id, name: "read", result: { type: "content", value: [picture] } }))
/**
 * Two calls in one message, so that a test can place something between their results.
 */
const calls: MessageInput = { role: "assistant", content: [call("c1"), call("c2")] }

it.effect("sends pictures of tool results after the last result, in one message with the next system update", () =>
  Effect.gen(function* () {
    const { messages } = yield* bodyOf({
      model: openAI.chat("m1"),
      messages: [calls, shown("c1"), shown("c2"), update]
    })
    // The single user message at the end holds a picture from each result, followed by the text of
    // the update.
    assert.strictEqual(messages.map(({ role }: any) => role).join(), "assistant,tool,tool,user")
    assert.strictEqual(messages[3].content.map(({ type }: any) => type).join(), "image_url,image_url,text")
  })
)

// In the second row, the tool result isn't marked as executed by the provider, which is the one
// case where an assistant message may contain it. Flipping the effect makes the error the value to
// compare, so a request that compiles fails the test.
it.effect.each<[message: string, model: Model, messages: readonly MessageInput[]]>([
  [
    "Anthropic Messages system updates cannot split a local tool call from its tool result",
    claude,
    [calls, shown("c1"), update, shown("c2")]
  ],
  [
    "Anthropic Messages assistant messages only support text, reasoning, and tool-call content for now",
    claude,
    [{ ...shown("c1"), role: "assistant" }]
  ],
  ["Bedrock Converse user messages only support text and media content for now", bedrock, [{ ...calls, role: "user" }]],
  [
    "Bedrock Converse does not support image media type image/bmp",
    bedrock,
    [{ role: "user", content: [{ type: "media", mediaType: "image/bmp", data: "AAAA" }] }]
  ]
])("refuses: %s", ([message, model, messages]) =>
  Effect.map(Effect.flip(bodyOf({ model, messages })), ({ reason }) =>
    assert.deepStrictEqual(reason, { _tag: "InvalidRequestReason", message })
  )
)
