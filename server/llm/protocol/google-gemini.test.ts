import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { compileRequest } from "#server/llm/client.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import { google } from "#server/llm/facade/google.ts"
import type { Message } from "#server/llm/message.ts"
import type { ProtocolRequest } from "#server/llm/model.ts"
import { googleGemini } from "#server/llm/protocol/google-gemini.ts"
import { StreamLifecycle } from "#server/llm/protocol/stream-lifecycle.ts"
import { emptyResponse, reduceResponseState } from "#server/llm/response.ts"

const model = google.configure({ apiKey: "k1" }).model("gemini-3-pro")
const text = (text: string) => ({ type: "text" as const, text })

it.effect("translates a whole conversation into a request", () =>
  Effect.gen(function* () {
    const { call } = yield* compileRequest({
      model,
      system: [text("You know birds.")],
      messages: [
        { role: "user", content: [text("What is this?"), { type: "media", mediaType: "image/png", data: "AAAA" }] },
        {
          role: "assistant",
          content: ["c1", "c2"].map((id) => ({ type: "tool-call", id, name: "read", input: { path: id } }))
        },
        {
          role: "tool",
          content: [
            { type: "tool-result", id: "c1", name: "read", result: { type: "error", value: "No such file" } },
            {
              type: "tool-result",
              id: "c2",
              name: "read",
              result: {
                type: "content",
                value: [text("An egret:"), { type: "file", uri: "data:image/png;base64,BBBB", mime: "image/png" }]
              }
            }
          ]
        }
      ],
      tools: [
        { name: "read", description: "Reads", inputSchema: { type: "object", properties: { n: { enum: [1] } } } }
      ],
      toolChoice: { type: "tool", name: "read" },
      generation: { maxTokens: 100, temperature: 0, stop: ["END"] },
      providerOptions: { google: { thinkingConfig: { includeThoughts: true, thinkingLevel: "high" } } }
    })
    const image = (data: string) => ({ inlineData: { mimeType: "image/png", data } })
    assert.strictEqual(
      call.url,
      "https://generativelanguage.googleapis.com/v1beta/models/gemini-3-pro:streamGenerateContent?alt=sse"
    )
    assert.strictEqual(call.headers["x-goog-api-key"], "k1")
    assert.deepStrictEqual(JSON.parse(call.body), {
      systemInstruction: { parts: [{ text: "You know birds." }] },
      contents: [
        { role: "user", parts: [{ text: "What is this?" }, image("AAAA")] },
        {
          role: "model",
          parts: [
            {
              functionCall: { id: "c1", name: "read", args: { path: "c1" } },
              thoughtSignature: "skip_thought_signature_validator"
            },
            { functionCall: { id: "c2", name: "read", args: { path: "c2" } } }
          ]
        },
        {
          role: "user",
          parts: [
            { functionResponse: { id: "c1", name: "read", response: { error: "No such file" } } },
            { functionResponse: { id: "c2", name: "read", response: { output: "An egret:\n[image/png]" } } },
            image("BBBB")
          ]
        }
      ],
      generationConfig: {
        maxOutputTokens: 100,
        temperature: 0,
        stopSequences: ["END"],
        thinkingConfig: { includeThoughts: true, thinkingLevel: "high" }
      },
      tools: [
        {
          functionDeclarations: [
            {
              name: "read",
              description: "Reads",
              parametersJsonSchema: { type: "object", properties: { n: { enum: ["1"] } } }
            }
          ]
        }
      ],
      toolConfig: { functionCallingConfig: { mode: "ANY", allowedFunctionNames: ["read"] } }
    })
  })
)

function hear(...chunks: readonly object[]): readonly LLMEvent[] {
  const answer = new StreamLifecycle()
  const { step, end } = googleGemini.read(answer, { messages: [] } as unknown as ProtocolRequest)
  for (const chunk of chunks) step(chunk)
  if (!answer.isOver) end?.()
  return answer.takeEvents()
}
const said = (...parts: readonly object[]) => ({ candidates: [{ content: { parts, role: "model" } }] })
const ended = (finishReason: string) => ({ candidates: [{ content: {}, finishReason }] })

it.effect("sends an earlier answer back as it was received, with each signature on its part", () =>
  Effect.gen(function* () {
    const call = (id: string) => ({ functionCall: { id, name: "read", args: { path: id } } })
    const usageMetadata = { promptTokenCount: 1000, cachedContentTokenCount: 800, thoughtsTokenCount: 20 }
    const events = hear(
      said({ text: "A bi", thought: true }, { text: "rd.", thought: true, thoughtSignature: "s1" }),
      said({ text: "Let me " }),
      said({ text: "look." }),
      said({ text: "", thoughtSignature: "s2" }),
      said({ ...call("c1"), thoughtSignature: "s3" }, call("c2")),
      said({ text: "And." }),
      { ...ended("STOP"), usageMetadata }
    )
    const { message, usage, finishReason } = events.reduce(reduceResponseState, emptyResponse)
    assert.strictEqual(finishReason, "tool-calls")
    assert.deepInclude(usage, { inputTokens: 1000, nonCachedInputTokens: 200, outputTokens: 20, reasoningTokens: 20 })

    const refused: Message = { role: "assistant", content: [] }
    const { call: written } = yield* compileRequest({ model, system: [], messages: [refused, message], tools: [] })
    assert.deepStrictEqual(JSON.parse(written.body).contents, [
      {
        role: "model",
        parts: [
          { text: "A bird.", thought: true, thoughtSignature: "s1" },
          { text: "Let me look.", thoughtSignature: "s2" },
          { ...call("c1"), thoughtSignature: "s3" },
          call("c2"),
          { text: "And." }
        ]
      }
    ])
  })
)

it("gives different ids to calls that come without one", () => {
  const call = said({ functionCall: { name: "now" } })
  const ids = hear(call, call).flatMap((event) => (event.type === "tool-call" ? event.id : []))
  assert.strictEqual(new Set(ids).size, 2)
})

it.each<[what: string, chunk: object, end: object]>([
  ["a refused question", { promptFeedback: { blockReason: "OTHER" } }, { type: "finish", reason: "content-filter" }],
  ["a refused answer", ended("SAFETY"), { type: "finish", reason: "content-filter" }],
  ["a call that went wrong", ended("MALFORMED_FUNCTION_CALL"), { type: "provider-error", retryable: true }]
])("ends the answer after %s", (_, chunk, end) => assert.deepInclude(hear(chunk).at(-1), end))
