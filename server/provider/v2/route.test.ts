/*
 * Follows a catalogue model through `withVariant` and `fromCatalogModel` and checks what comes
 * out. For supported APIs, the converted model is compiled into a call, whose URL, headers and
 * body are compared with each row of a table. The other tests cover the error messages and the way
 * in which a variant is merged into the model's request.
 */
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import type { CredentialValue, ModelV2 } from "#common/records/v2/provider.ts"
import { compileRequest } from "#server/llm/client.ts"
import { LLM } from "#server/llm/llm.ts"
import { fromCatalogModel, withVariant } from "#server/provider/v2/route.ts"
import { modelWith } from "#test/catalog.ts"

const compatible = "@ai-sdk/openai-compatible"
const url = "http://lab.test/v1"
/**
 * An empty `address` leaves `url` out, because spreading an empty string adds nothing. Passing
 * `undefined` would not do that, since the default parameter would put the address back.
 */
const toolkitModel = (npm: string, fields: Partial<ModelV2> = {}, address: string | undefined = url) =>
  modelWith("m", { api: { id: "m-2", type: "aisdk", package: npm, ...(address && { url: address }) }, ...fields })

/**
 * The line break checks that the key is trimmed before it becomes a header. Metadata is merged
 * into the body, so `team` must arrive there, whereas `apiKey` must be dropped and must not
 * replace the real key.
 */
const key: CredentialValue = { type: "key", key: "k-123456\n", metadata: { apiKey: "no", team: "birds" } }
/** The form of a configuration without a package. */
const request = { headers: { "X-Own": "1" }, body: { apiKey: "k-own", headers: { "x-more": "2" }, timeout: 9 } }

// Headers and body list only what has to be present. The third row has a key of its own, which
// must win over the credential, and its `body.headers` must end up among the real headers.
it.effect.each<
  [model: ModelV2, credential: CredentialValue | undefined, address: string, headers: object, body: object]
>([
  [toolkitModel(compatible), key, `${url}/chat/completions`, { authorization: "Bearer k-123456" }, { team: "birds" }],
  [
    toolkitModel("@ai-sdk/anthropic", {}, ""),
    key,
    "https://api.anthropic.com/v1/messages",
    { "x-api-key": "k-123456" },
    {}
  ],
  [
    toolkitModel("@ai-sdk/openai", { request: { ...request, headers: { "X-Own": "{env:QUORVEL_TEST_HEADER}" } } }),
    key,
    `${url}/responses`,
    { authorization: "Bearer k-own", "x-own": "1", "x-more": "2" },
    { store: false }
  ],
  [
    toolkitModel(compatible),
    { type: "oauth", methodID: "web", access: "t-1" },
    `${url}/chat/completions`,
    { authorization: "Bearer t-1" },
    {}
  ]
])("sends requests to the URL of %j", ([model, credential, address, headers, body]) =>
  Effect.gen(function* () {
    // Has to be set before the conversion, which is when `{env:...}` in a header is resolved.
    process.env["QUORVEL_TEST_HEADER"] = "1"
    const routed = yield* fromCatalogModel(model, credential)
    // The ID is the one from `api`, not the catalogue's `m`.
    assert.deepInclude(routed, { id: "m-2", provider: "lab" })
    const { call } = yield* compileRequest(LLM.request({ model: routed, prompt: "hi" }))
    assert.strictEqual(call.url, address)
    assert.deepInclude(call.headers, headers)
    assert.deepInclude(JSON.parse(call.body), { model: "m-2", ...body })
    // Searches the raw text, so that a connection setting is found at whatever depth it was left.
    assert.notMatch(call.body, /apiKey|timeout|x-more/)
  })
)

it.effect("names the model if its API isn't supported", () =>
  Effect.gen(function* () {
    // Three ways to be unsupported: a compatible package without a URL, a package without a
    // facade, and an API that isn't a package, which is reported by its type.
    const models = [toolkitModel(compatible, {}, ""), toolkitModel("@ai-sdk/cohere"), modelWith("m")]
    // `Effect.flip` turns the error into the result, so a model that was converted after all would
    // fail the test.
    const messages = yield* Effect.forEach(models, (model) =>
      Effect.map(Effect.flip(fromCatalogModel(model)), ({ message }) => message)
    )
    const names = [compatible, "@ai-sdk/cohere", "native"]
    assert.deepStrictEqual(
      messages,
      names.map((name) => `Unsupported API for lab/m: ${name}`)
    )
  })
)

it.effect("applies the requested variant, or the model's default one", () =>
  Effect.gen(function* () {
    const variants = [{ id: "high", headers: { h: "2" }, body: { reasoning: { effort: "high" } } }]
    // Shares `h` and `reasoning` with the variant, to show that the merge is shallow: `reasoning`
    // is replaced as a whole and loses `summary`, while `i` and `x` stay.
    const asWritten = { headers: { h: "1", i: "1" }, body: { reasoning: { summary: "auto" }, x: 1 }, variant: "high" }
    const model = modelWith("m", { variants, request: asWritten })
    const high = {
      ...model,
      request: { headers: { h: "2", i: "1" }, body: { reasoning: { effort: "high" }, x: 1 }, variant: "high" }
    }
    assert.deepStrictEqual(yield* Effect.forEach([undefined, "default", "high"], (id) => withVariant(model, id)), [
      high,
      high,
      high
    ])
    // A default that matches no variant is ignored, and the same object comes back. Asking for
    // that variant by name is an error.
    const other = { ...model, request: { ...asWritten, variant: "gone" } }
    assert.strictEqual(yield* withVariant(other), other)
    assert.strictEqual((yield* Effect.flip(withVariant(other, "gone"))).message, "Variant unavailable for lab/m: gone")
  })
)
