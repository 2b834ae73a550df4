/*
 * Checks which providers and models result from a catalogue, stored keys, an environment and a
 * configuration, and what of them is shown to clients. The catalogue is written as JSON and goes
 * through readFeed, with some entries that have to drop out on the way. A table of cases varies
 * the sources over it, and the later tests look into the merged records and the public copy.
 */
import { assert, describe, it } from "vitest"
import { type ConfigInfo } from "#common/config/config.ts"
import { readFeed } from "#server/provider/catalox/record.ts"
import { type Sources, toPublicInfo, usableProviders } from "#server/provider/registry.ts"

const model = (id: string, more: object = {}) => ({
  id,
  name: id.toUpperCase(),
  limit: { context: 200_000, output: 64_000 },
  cost: { input: 3, output: 15, cache_read: 0.3 },
  modalities: { input: ["text", "image"], output: ["text"] },
  ...more
})
/**
 * Declared as a mode of the model "new", this comes out as a model of its own, new-fast.
 */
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
        raw: model("raw", { status: "alpha" }),
        foreign: model("foreign", { provider: { npm: "some-package" } }),
        broken: { id: "broken" }
      }
    },
    two: { id: "two", name: "Two", models: { m: model("m") } },
    broken: { name: 7 }
  })
)

const usable = (sources: Partial<Sources>) =>
  usableProviders({ feed, config: {}, credentials: {}, environment: {}, enableExperimentalModels: false, ...sources })
/**
 * Gives one line of text for each provider, so a comparison covers the order of providers and
 * models too.
 */
const idsOf = (sources: Partial<Sources>) =>
  Object.values(usable(sources)).map(({ id, models }) => `${id}: ${Object.keys(models).join(" ")}`)

describe("what can be used", () => {
  const credentials = { two: { type: "api", key: "k-two" } } as const
  const environment = { ONE_ACCOUNT: "me", ONE_API_KEY: "k-one" }
  // Of the other entries in the catalogue, old is deprecated, raw is an alpha version, foreign
  // needs another package and broken lacks most fields. What remains is new with its fast mode.
  const one = "one: new new-fast"
  const cases: ReadonlyArray<readonly [what: string, sources: Partial<Sources>, expected: ReadonlyArray<string>]> = [
    ["nothing without a key", { environment: { ONE_ACCOUNT: "me" } }, []],
    ["a key in the environment", { environment }, [one]],
    ["stored keys come first", { environment, credentials }, ["two: m", one]],
    ["experiments", { environment, enableExperimentalModels: true }, ["one: new new-fast raw"]],
    ["named providers only", { environment, credentials, config: { enabled_providers: ["one"] } }, [one]],
    ["all but one", { environment, credentials, config: { disabled_providers: ["one"] } }, ["two: m"]],
    ["a blacklist", { environment, config: { provider: { one: { blacklist: ["new"] } } } }, ["one: new-fast"]],
    ["a whitelist", { environment, config: { provider: { one: { whitelist: ["new"] } } } }, ["one: new"]],
    ["what the user names", { config: { provider: { one: { models: { old: {} } } } } }, ["one: new new-fast old"]]
  ]
  it.each(cases)("%s", (_, sources, expected) => assert.deepStrictEqual(idsOf(sources), expected))
})

it("lays the user's settings over what the catalogue knows", () => {
  // The key "mine" is what the user calls the model, while its id "new" says which one the service
  // is asked for and which catalogue entry fills the gaps.
  const config: ConfigInfo = {
    provider: {
      one: { options: { timeout: 5 }, models: { mine: { id: "new", name: "Mine", cost: { input: 1, output: 2 } } } },
      lab: { name: "Lab", options: { baseURL: "http://lab.test" }, models: { qwen: { attachment: true } } }
    }
  }
  const { one, lab } = usable({ config, environment: { ONE_API_KEY: "k-one" } })
  assert.deepInclude(one, { source: "config", name: "One", key: "k-one", options: { timeout: 5 } })
  // Settings are merged member by member: the cost takes 1 and 2 from the user, while the cache
  // price of 0.3 and the limits remain from the catalogue.
  assert.deepInclude(one!.models["mine"], {
    id: "mine",
    name: "Mine",
    api: { id: "new", url: "https://one.test/v1", npm: "@ai-sdk/openai" },
    cost: { input: 1, output: 2, cache: { read: 0.3, write: 0 } },
    limit: { context: 200_000, output: 64_000 }
  })
  // A mode's cost replaces the model's as a whole, so the cache price is 0 and not 0.3. Its
  // request body becomes options: service_tier turns into serviceTier, and mode inside reasoning
  // into reasoningMode.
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

it("shows no secrets to clients", () => {
  const secret = "s3cr3t"
  const options = {
    apiKey: secret,
    token: secret,
    baseURL: "http://lab.test",
    headers: { Authorization: secret, "X-Api-Key": secret, "x-lab": "heron" },
    nested: [{ clientSecret: secret, maxTokens: 5 }]
  }
  // Here "token" is a model's id, not a setting, so it has to survive the removal of members with
  // secret names.
  const models = { token: { options: { password: secret }, headers: { cookie: secret } } }
  const { lab } = usable({
    config: { provider: { lab: { options, models } } },
    credentials: { lab: { type: "api", key: secret } }
  })
  // Without this check, the next one would also pass if the secret had never reached the provider.
  assert.include(JSON.stringify(lab), secret)
  const shown = toPublicInfo(lab!)
  assert.notInclude(JSON.stringify(shown), secret)
  const open = { baseURL: "http://lab.test", headers: { "x-lab": "heron" }, nested: [{ maxTokens: 5 }] }
  // Comparing the rest shows that not too much is removed either: maxTokens stays although its
  // name contains "token", and so does the harmless header.
  assert.deepStrictEqual(shown.options, open)
  assert.property(shown.models, "token")
})
