import type { ModelMessage } from "ai"
import { assert, describe, it } from "vitest"
import type { AuthInfo } from "#common/records/auth.ts"
import type { ProviderInfo } from "#common/records/provider.ts"
import { fromCataloxModel } from "#server/provider/catalox/record.ts"
import { request } from "#server/provider/native/request.ts"
import { statusWithFetch } from "#server/provider/native/support.ts"
import { Package } from "#server/provider/package.ts"

const modelOf = (npm: string, id = "lab") =>
  fromCataloxModel({ id, name: id, npm }, { id: "m1", name: "M", limit: { context: 1000, output: 100 } })

describe("support for a call by our own client", () => {
  const oauth: AuthInfo = { type: "oauth", refresh: "r", access: "a", expires: 0 }
  const noOAuth = "OAuth auth requires a provider fetch override"
  type Given = Partial<ProviderInfo> & { readonly auth?: AuthInfo; readonly fetch?: typeof fetch }

  it.each<readonly [id: string, npm: string, given: Given, keyOrReason: string]>([
    ["google", Package.google.npm, { key: "k" }, "provider is not openai, kestrune, or anthropic"],
    ["openai-proxy", Package.openai.npm, { key: "k" }, "provider is not openai, kestrune, or anthropic"],
    ["kestrune", Package.google.npm, { key: "k" }, "provider package is not OpenAI, OpenAI-compatible, or Anthropic"],
    ["kestrune-go", Package.compatible.npm, { key: "stored", options: { apiKey: "named" } }, "named"],
    ["anthropic", Package.anthropic.npm, { key: "stored", options: { apiKey: "" } }, "stored"],
    ["anthropic", Package.anthropic.npm, {}, "API key is not configured"],
    ["anthropic", Package.anthropic.npm, { key: "k", auth: oauth, fetch }, noOAuth],
    ["openai", Package.openai.npm, { key: "k", auth: oauth }, noOAuth],
    ["openai", Package.openai.npm, { key: "k", auth: oauth, fetch }, "k"]
  ])("%s over %s with %j", (id, npm, { auth, fetch, ...given }, expected) => {
    const provider = { id, name: id, source: "config" as const, env: [], options: {}, models: {}, ...given }
    const status = statusWithFetch({ model: modelOf(npm, id), provider, auth }, fetch)
    assert.strictEqual(status.type === "supported" ? status.apiKey : status.reason, expected)
  })
})

describe("the request of our own client", () => {
  const baseURL = "http://lab.test/v1"
  const ask = (...messages: readonly unknown[]) =>
    request({ model: modelOf(Package.openai.npm), system: ["first"], messages: messages as ModelMessage[] })

  it("uses the route of the model's package", () => {
    const routeOf = (npm: string) => request({ model: modelOf(npm), baseURL, messages: [] }).model.route.id
    assert.deepStrictEqual([Package.openai.npm, Package.azure.npm, Package.openrouter.npm].map(routeOf), [
      "openai-responses",
      "azure-responses",
      "openrouter-chat"
    ])
    assert.throws(() => routeOf("other"), "Native LLM request adapter does not support provider package other")
    assert.throws(() => request({ model: modelOf(Package.azure.npm), messages: [] }), /needs a base URL/)
  })

  it("keeps provider metadata, and sends pictures as media", () => {
    const providerOptions = { openai: { itemId: "i" } }
    const call = { toolCallId: "c", toolName: "read" }
    const picture = { type: "file", mediaType: "image/png", data: { type: "data", data: "AAAA" } }
    const outputs = [
      { type: "error-text", value: "没有" },
      { type: "error-json", value: { a: 1 } },
      { type: "execution-denied" },
      { type: "content", value: [picture] }
    ]
    const { system, messages } = ask(
      { role: "user", content: [{ type: "file", data: new Uint8Array(1) }], providerOptions },
      { role: "system", content: "second" },
      {
        role: "assistant",
        content: [{ type: "tool-call", ...call, input: {}, providerExecuted: true, providerOptions }]
      },
      { role: "tool", content: outputs.map((output) => ({ type: "tool-result", ...call, output })) }
    )
    const results = [
      { type: "error", value: "没有" },
      { type: "json", value: { a: 1 } },
      { type: "json", value: { type: "execution-denied" } },
      { type: "content", value: [{ type: "file", mime: "image/png", uri: "data:image/png;base64,AAAA" }] }
    ]
    assert.deepStrictEqual(
      system.map(({ text }) => text),
      ["first", "second"]
    )
    assert.deepStrictEqual<unknown>(messages, [
      {
        role: "user",
        content: [{ type: "media", mediaType: "application/octet-stream", data: new Uint8Array(1) }],
        native: { providerOptions }
      },
      {
        role: "assistant",
        content: [
          {
            type: "tool-call",
            id: "c",
            name: "read",
            input: {},
            providerExecuted: true,
            providerMetadata: providerOptions
          }
        ]
      },
      { role: "tool", content: results.map((result) => ({ type: "tool-result", id: "c", name: "read", result })) }
    ])
  })

  it.each([
    ["text", "only supports object content parts"],
    [{ type: "file", data: new URL(baseURL) }, "only supports file parts with string or Uint8Array data"],
    [{ type: "image", image: "AAAA" }, "does not support image content parts"]
  ])("refuses the content %j", (part, why) => {
    assert.throws(() => ask({ role: "user", content: [part] }), `Native LLM request adapter ${why}`)
  })
})
