import { assert, describe, it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { TestClock } from "effect/testing"
import type { ConfigInfo } from "#common/records/config/config.ts"
import type { ProviderInfo } from "#common/records/provider.ts"
import { readFeed } from "#server/provider/catalox/record.ts"
import { toPublicInfo } from "#server/provider/public-info.ts"
import { type Sources, usableProviders } from "#server/provider/registry/registry.ts"

const model = (id: string, more: object = {}) => ({
  id,
  name: id.toUpperCase(),
  limit: { context: 200_000, output: 64_000 },
  cost: { input: 3, output: 15, cache_read: 0.3 },
  modalities: { input: ["text", "image"], output: ["text"] },
  ...more
})
const fast = {
  cost: { input: 6, output: 30 },
  provider: { body: { service_tier: "priority", reasoning: { mode: "pro" } } }
}
const feed = readFeed(
  JSON.stringify({
    one: {
      id: "one",
      name: "One",
      env: ["ONE_ACCOUNT", "ONE_API_KEY"],
      npm: "@ai-sdk/openai",
      api: "https://one.test/v1",
      models: {
        new: model("new", { interleaved: "reasoning_content", experimental: { modes: { fast } } }),
        old: model("old", { status: "deprecated" }),
        raw: model("raw", { status: "alpha", limit: { context: 1_000_000, input: 900_000, output: 64_000 } }),
        foreign: model("foreign", { provider: { npm: "some-package" } }),
        broken: { id: "broken" }
      }
    },
    "amazon-bedrock": {
      id: "amazon-bedrock",
      name: "B",
      npm: "@ai-sdk/amazon-bedrock",
      env: ["AWS_ACCESS_KEY_ID"],
      models: { b: model("b") }
    },
    two: { id: "two", name: "Two", models: { m: model("m") } },
    broken: { name: 7 }
  })
)

const nothing = {
  feed,
  config: {},
  lists: {},
  credentials: {},
  environment: {},
  hooks: [],
  enableExperimentalModels: false
}
const registry = (sources: Partial<Sources>) =>
  usableProviders({
    ...nothing,
    directory: "/论文",
    readCredential: async (id) => sources.credentials?.[id],
    ...sources
  })
const usable = (sources: Partial<Sources>) => Effect.runSync(registry(sources)).providers
const idsOf = (sources: Partial<Sources>) =>
  Object.values(usable(sources)).map(({ id, models }) => `${id}: ${Object.keys(models).join(" ")}`)

describe("usable providers and models", () => {
  const credentials = { two: { type: "api", key: "k-two" } } as const
  const environment = { ONE_ACCOUNT: "me", ONE_API_KEY: "k-one" }
  const one = "one: new new-fast"
  const cases: readonly (readonly [what: string, sources: Partial<Sources>, expected: readonly string[]])[] = [
    ["none without a key", { environment: { ONE_ACCOUNT: "me" } }, []],
    ["with a key in the environment", { environment }, [one]],
    ["with stored keys first", { environment, credentials }, ["two: m", one]],
    ["with a sign-in", { credentials: { two: { type: "oauth", access: "a", refresh: "r", expires: 0 } } }, ["two: m"]],
    [
      "with an account that a loader finds",
      { environment: { ...environment, AWS_PROFILE: "lab" } },
      [one, "amazon-bedrock: b"]
    ],
    [
      "none if the provider is disabled",
      { environment: { AWS_PROFILE: "lab" }, config: { enabled_providers: [] } },
      []
    ],
    [
      "with a package that the user has configured",
      { config: { provider: { x: { npm: "some-package" } } }, environment },
      [`${one} foreign`, "x: "]
    ],
    ["with experimental models", { environment, enableExperimentalModels: true }, ["one: new new-fast raw"]],
    ["only enabled providers", { environment, credentials, config: { enabled_providers: ["one"] } }, [one]],
    ["without disabled providers", { environment, credentials, config: { disabled_providers: ["one"] } }, ["two: m"]],
    [
      "without models on the blacklist",
      { environment, config: { provider: { one: { blacklist: ["new"] } } } },
      ["one: new-fast"]
    ],
    [
      "only models on the whitelist",
      { environment, config: { provider: { one: { whitelist: ["new"] } } } },
      ["one: new"]
    ],
    [
      "with a deprecated model that the user has configured",
      { config: { provider: { one: { models: { old: {} } } } } },
      ["one: new new-fast old"]
    ]
  ]
  it.each(cases)("%s", (_, sources, expected) => assert.deepStrictEqual(idsOf(sources), expected))
})

it("believes the user's settings first, then the service's list, the catalogue, and a model's name", () => {
  const listed = { name: "", context: 1_000_000, readsImages: false, usesTools: false }
  const limit = { context: 500_000, output: 9000 }
  const models = {
    new: {},
    raw: {},
    old: { limit, attachment: true, tool_call: true },
    "qwen3-vl": {},
    "glm-5v": {},
    short: {}
  }
  const { one } = usable({
    config: { provider: { one: { models } } },
    lists: {
      one: [
        { ...listed, id: "new" },
        { ...listed, id: "raw" },
        { ...listed, id: "old" },
        { ...listed, id: "qwen3-vl:latest" },
        { id: "short", name: "", context: 8192, output: 8192, readsImages: true }
      ]
    }
  })
  const known = (id: string) => {
    const { limit, capabilities } = one!.models[id]!
    return [limit, capabilities.input.image, capabilities.lacksTools]
  }
  const long = { context: 1_000_000, input: 200_000 }
  assert.deepStrictEqual(known("new"), [{ ...long, output: 64_000 }, false, true])
  assert.deepStrictEqual(known("raw"), [{ ...long, input: 900_000, output: 64_000 }, false, true])
  assert.deepStrictEqual(known("old"), [limit, true, undefined])
  assert.deepStrictEqual(known("qwen3-vl"), [{ ...long, output: 0 }, false, true])
  assert.deepStrictEqual(known("glm-5v"), [{ context: 128_000, output: 0 }, true, undefined])
  assert.deepStrictEqual(known("short"), [{ context: 8192, output: 8192 }, true, undefined])
})

it("applies the user's settings to the catalogue's records", () => {
  const config: ConfigInfo = {
    provider: {
      one: { options: { timeout: 5 }, models: { mine: { id: "new", name: "Mine", cost: { input: 1, output: 2 } } } },
      lab: { name: "Lab", options: { baseURL: "http://lab.test" }, models: { qwen: { attachment: true } } }
    }
  }
  const { one, lab } = usable({ config, environment: { ONE_API_KEY: "k-one" } })
  assert.deepInclude(one, { source: "config", name: "One", key: "k-one", options: { timeout: 5 } })
  assert.deepInclude(one!.models["mine"], {
    id: "mine",
    name: "Mine",
    api: { id: "new", url: "https://one.test/v1", npm: "@ai-sdk/openai" },
    cost: { input: 1, output: 2, cache: { read: 0.3, write: 0 } },
    limit: { context: 200_000, output: 64_000 }
  })
  assert.deepInclude(one!.models["new-fast"], {
    name: "NEW Fast",
    api: one!.models["new"]!.api,
    cost: { input: 6, output: 30, cache: { read: 0, write: 0 } },
    options: { serviceTier: "priority", reasoningMode: "pro" }
  })
  assert.deepStrictEqual(one!.models["new"]!.capabilities.interleaved, { field: "reasoning_content" })

  const qwen = lab!.models["qwen"]!
  assert.deepInclude(qwen, { name: "qwen", cost: { input: 0, output: 0, cache: { read: 0, write: 0 } } })
  assert.isTrue(qwen.limit.context > 0 && qwen.capabilities.toolcall && qwen.capabilities.input.image)
})

it("assumes that a model supports images unless it is a known text model, and PDFs only if they are for it", () => {
  const readingPDFs =
    "gpt-5.2 openai/gpt-4o-mini o3 o4-mini claude-sonnet-4-5 google/gemini-3-pro gpt-7-sol gemini-latest"
  const seeing =
    `${readingPDFs} glm-4.6v glm-5-4 glm-6 kimi-k2.5 kimi-k2p6 kimi-k3 qwen3-vl-plus Qwen/Qwen2.5-VL-72B-Instruct ` +
    "qwen2.5vl:7b qwen3.8-max qwen4:8b gemma3:4b gemma4 llama3.2-vision llama4 mistral-small3.2 deepseek-flash " +
    "deepseek-v4.1-flash deepseek-v4-flash-vision-exp moonshot-v1-8k-vision-preview gpt-oss-2-120b some-model"
  const blind =
    "gpt-4 gpt-4-0613 gpt-3.5-turbo gpt-oss-120b gpt-oss:20b o3-mini o1-preview deepseek-v4-pro deepseek-r1:8b " +
    "qwen3-max qwen3:8b qwen3-235b-a22b qwen2.5-72b-instruct glm-4.6 glm-4-7-251222 glm-4-9b glm-5 glm-5-2 kimi-k2-thinking " +
    "kimi-k2-0905-preview gemma3:1b minimax-m2.5 llama3.2:latest"
  const models = Object.fromEntries(`${seeing} ${blind}`.split(" ").map((id) => [id, {}]))
  const config = {
    provider: {
      lab: { models: { ...models, mine: { id: "gpt-5.2", attachment: false } } },
      own: { npm: "@ai-sdk/openai", models }
    }
  }
  const { lab, own } = usable({ config })
  const whoReads = (provider: ProviderInfo | undefined, kind: "image" | "pdf") =>
    Object.values(provider!.models)
      .filter(({ capabilities }) => capabilities.input[kind])
      .map(({ id }) => id)
  assert.deepStrictEqual([whoReads(lab, "image"), whoReads(lab, "pdf")], [seeing.split(" "), []])
  assert.deepStrictEqual(whoReads(own, "pdf"), readingPDFs.split(" "))
})

it("offers the reasoning efforts of OpenAI's models even without a catalogue", () => {
  const models = { "gpt-5.2": {}, "gpt-5-chat-latest": {}, "gpt-4.1": {}, plain: { id: "o3", reasoning: false } }
  const config = { provider: { own: { npm: "@ai-sdk/openai", models }, relay: { models } } }
  const { own, relay } = usable({ config })
  const effortsOf = (provider: ProviderInfo | undefined) =>
    Object.values(provider!.models).map(({ variants }) => Object.keys(variants).join(" "))
  assert.deepStrictEqual(effortsOf(own), ["none low medium high xhigh", "", "", ""])
  assert.deepStrictEqual(effortsOf(relay), ["", "", "", ""])
})

it.each([
  ["https://api.anthropic.com", "claude-opus-5", {}, "@ai-sdk/anthropic"],
  ["https://openrouter.ai/api/v1/", "anthropic/claude-opus-5", {}, "@openrouter/ai-sdk-provider"],
  ["https://openrouter.ai/api/v1", "google/gemini-3-pro", {}, "@openrouter/ai-sdk-provider"],
  ["https://openrouter.ai/api/v1", "deepseek/deepseek-v4", {}, "@ai-sdk/openai-compatible"],
  ["https://openrouter.ai/api/v1", "google/gemini-3-pro", { provider: { npm: "own" } }, "own"],
  ["https://relay.test/api.anthropic.com/v1", "anthropic/claude-opus-5", {}, "@ai-sdk/openai-compatible"]
])("gives a connection with the general client at %s, %s %j: %s", (baseURL, id, settings, expected) => {
  const entry = { npm: "@ai-sdk/openai-compatible", options: { baseURL }, models: { [id]: settings } }
  assert.strictEqual(usable({ config: { provider: { lab: entry } } })["lab"]!.models[id]!.api.npm, expected)
})

it("keeps the other options of a mode when the user sets one", () => {
  const config = { provider: { one: { models: { "new-fast": { options: { store: true } } } } } }
  const plain = usable({ environment: { ONE_API_KEY: "k" } })["one"]!.models["new-fast"]!
  const expected = { ...plain, options: { ...plain.options, store: true } }
  assert.deepStrictEqual(usable({ config })["one"]!.models["new-fast"], expected)
})

it.each([[["LAB"]], [["LAB_ACCOUNT", "LAB_KEY"]]])("finds the API key among the variables %j", (env) => {
  const environment = { LAB: "k", LAB_ACCOUNT: "me", LAB_KEY: "k" }
  assert.strictEqual(usable({ config: { provider: { lab: { env } } }, environment })["lab"]!.key, "k")
})

it.each([
  [{ options: { baseURL: "https://one.test/beta" } }, "k-one"],
  [{ options: { baseURL: "https://cn.one.test/v1" } }, "k-one"],
  [{ options: { baseURL: "https://gateway.test/v1" }, env: ["ONE_API_KEY"] }, "k-one"],
  [{ options: { baseURL: "https://gateway.test/v1" } }, undefined],
  [{ api: "https://gateway.test/v1" }, undefined],
  [{ models: { m: { provider: { api: "https://gateway.test/v1" } } } }, undefined]
])("gives a provider with the settings %j the key %s of the environment", (entry, key) => {
  const region = { id: "one-cn", name: "One (China)", env: ["ONE_API_KEY"], api: "https://cn.one.test", models: {} }
  const sources = { feed: { ...feed, "one-cn": region }, environment: { ONE_API_KEY: "k-one" } }
  assert.strictEqual(usable({ ...sources, config: { provider: { one: entry } } })["one"]!.key, key)
})

it("signs requests with the computer's AWS account only for Amazon", () => {
  const optionsAt = (baseURL: string, env?: string[]) => {
    const config = { provider: { "amazon-bedrock": { options: { baseURL }, ...(env && { env }) } } }
    return usable({ config, environment: { AWS_PROFILE: "lab", AWS_ACCESS_KEY_ID: "AKIA" } })["amazon-bedrock"]!.options
  }
  assert.property(optionsAt("https://bedrock-runtime.eu-west-1.amazonaws.com"), "credentialProvider")
  assert.notProperty(optionsAt("https://gateway.test"), "credentialProvider")
  // The window saves an empty list to keep the catalogue's variables from a provider.
  assert.notProperty(optionsAt("https://gateway.test", []), "credentialProvider")
})

it.each(["amazon-bedrock", "cloudflare-workers-ai", "gitlab"])(
  "prefers the configured key of %s to the environment",
  (id) => {
    const environment = {
      AWS_BEARER_TOKEN_BEDROCK: "x",
      CLOUDFLARE_ACCOUNT_ID: "me",
      CLOUDFLARE_API_KEY: "x",
      GITLAB_TOKEN: "x"
    }
    const config = { provider: { [id]: { options: { apiKey: "mine" } } } }
    assert.strictEqual(usable({ config, environment })[id]!.options["apiKey"], "mine")
  }
)

it("doesn't use an AWS access key id as an API key", () => {
  const { key, options } = usable({ environment: { AWS_ACCESS_KEY_ID: "AKIA" } })["amazon-bedrock"]!
  assert.deepStrictEqual(
    [key, options["apiKey"], typeof options["credentialProvider"]],
    [undefined, undefined, "function"]
  )
})

it("applies the user's variants to those of the model with the configured API id", () => {
  const variants = { low: { disabled: true }, high: { textVerbosity: "high" }, mine: { disabled: false, a: 1 } }
  const config = { provider: { one: { models: { mine: { id: "gpt-5.1", reasoning: true, variants } } } } }
  const found = usable({ config })["one"]!.models["mine"]!.variants
  assert.deepStrictEqual(Object.keys(found), ["none", "medium", "high", "mine"])
  assert.deepInclude(found["high"], { reasoningEffort: "high", textVerbosity: "high" })
  assert.deepStrictEqual(found["mine"], { a: 1 })
})

it.effect("ignores plugins that fail or hang, and incomplete models", () =>
  Effect.gen(function* () {
    const hooks: Sources["hooks"] = [
      { auth: { provider: "two", methods: [], loader: () => new Promise(() => {}) } },
      { provider: { id: "two", models: () => Promise.reject(new Error("offline")) } },
      {
        provider: {
          id: "one",
          models: ({ models }) => ({ ...models, copy: models["new"]!, half: { name: "?" } as never })
        }
      }
    ]
    const credentials = { one: { type: "api", key: "k" }, two: { type: "api", key: "k" } } as const
    const assembly = yield* Effect.forkChild(registry({ hooks, credentials }))
    yield* TestClock.adjust("1 minute")
    const { one, two } = (yield* Fiber.join(assembly)).providers
    assert.deepStrictEqual([Object.keys(one!.models), Object.keys(two!.models)], [["new", "new-fast", "copy"], ["m"]])
  })
)

it("shows no secrets to clients", () => {
  const secret = "s3cr3t"
  const options = {
    apiKey: secret,
    token: secret,
    baseURL: "http://lab.test",
    headers: { Authorization: secret, "X-Api-Key": secret, "x-lab": "heron" },
    nested: [{ clientSecret: secret, maxTokens: 5 }]
  }
  const models = { token: { options: { password: secret }, headers: { cookie: secret } } }
  const { lab } = usable({
    config: { provider: { lab: { options, models } } },
    credentials: { lab: { type: "api", key: secret } }
  })
  assert.include(JSON.stringify(lab), secret)
  const shown = toPublicInfo(lab!, {})
  assert.notInclude(JSON.stringify(shown), secret)
  const open = { baseURL: "http://lab.test", headers: { "x-lab": "heron" }, nested: [{ maxTokens: 5 }] }
  assert.deepStrictEqual(shown.options, open)
  assert.property(shown.models, "token")
})
