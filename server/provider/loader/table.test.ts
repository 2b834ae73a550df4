// Checks the request that each loader's provider sends. Everything is real except for the server.

import { afterEach, assert, describe, it, vi } from "@effect/vitest"
import { Effect } from "effect"
import { GoogleAuth } from "google-auth-library"
import type { JsonRecord } from "#common/json.ts"
import { inferenceProfile } from "#server/provider/loader/bedrock.ts"
import { snowflake } from "#server/provider/loader/snowflake.ts"
import { Package, type PackageName } from "#server/provider/package.ts"
import { Provider } from "#server/provider/provider.ts"
import { withConfig } from "#test/with-config.ts"

// Without this, the variables and the fake `fetch` of one case would leak into the next.
afterEach(() => {
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/**
 * One row of the table: a provider's configuration and environment, and the first request that
 * must result from them.
 */
interface Case {
  readonly provider: string
  /**
   * A key of `Package`, from which the test looks up the package's real name.
   */
  readonly npm: PackageName
  readonly model: string
  /**
   * May contain placeholders such as ${AWS_REGION}, which must be filled before the request is
   * sent. If omitted, the package or the loader determines the address.
   */
  readonly api?: string
  readonly options?: JsonRecord
  readonly env?: Readonly<Record<string, string>>
  /** Matches the URL, headers and body of the request, or the error message if none is sent. */
  readonly expected: RegExp
}

/**
 * The region shows up twice in the expected URL: in the host, and as the prefix "eu." of the
 * model's id.
 */
const aws = { AWS_ACCESS_KEY_ID: "AKIA1", AWS_SECRET_ACCESS_KEY: "s", AWS_REGION: "eu-central-1" }
const gateway = { CLOUDFLARE_ACCOUNT_ID: "acc", CLOUDFLARE_GATEWAY_ID: "gw", CF_AIG_TOKEN: "tok" }
/**
 * `as const` keeps "azure" a literal type. As a plain string, `npm` wouldn't fit `PackageName`
 * when a row spreads this object.
 */
const azure = { provider: "azure", npm: "azure", model: "gpt-5", env: { AZURE_RESOURCE_NAME: "lab" } } as const
/**
 * Has no `npm`, because the rows that spread it use different packages.
 */
const vertex = { provider: "google-vertex", env: { GCP_PROJECT: "heron", VERTEX_LOCATION: "eu" } }
const cloudflare = { provider: "cloudflare-ai-gateway", npm: "cloudflare", env: gateway } as const

/**
 * In the patterns, a dot also stands for a slash or colon, which avoids escapes. Patterns that
 * begin with ^https match a request that was sent, and those that begin with a variable's name
 * match the error message. An empty token in `env` counts as missing, because `firstText` skips
 * blank strings, and it hides a value that the machine itself may have set.
 */
const cases: readonly Case[] = [
  { ...azure, options: { apiKey: "k" }, expected: /^https:..lab.openai.azure.com.openai.v1.responses/ },
  { ...azure, options: { apiKey: "k", useCompletionUrls: true }, expected: /^https:..lab.openai\S+chat.completions/ },
  {
    provider: "amazon-bedrock",
    npm: "bedrock",
    model: "anthropic.claude-5",
    env: aws,
    expected: /^https:..bedrock-runtime.eu-central-1\S+model.eu.anthropic.claude-5.*Credential=AKIA1/
  },
  {
    provider: "amazon-bedrock",
    npm: "mantle",
    model: "openai.gpt-5",
    api: "https://mantle.${AWS_REGION}.test/v1",
    env: { AWS_BEARER_TOKEN_BEDROCK: "tok" },
    options: { region: "us-west-2" },
    expected: /^https:..mantle.us-west-2.test.v1.responses .*Bearer tok/
  },
  {
    ...vertex,
    npm: "compatible",
    model: "llama ",
    api: "https://${GOOGLE_VERTEX_ENDPOINT}/${GOOGLE_VERTEX_PROJECT}",
    expected: /^https:..aiplatform.eu.rep.googleapis.com.heron.chat.*Bearer ya29.*"model":"llama"/
  },
  {
    ...vertex,
    npm: "vertexAnthropic",
    model: "claude-5",
    options: { generateAuthToken: async () => "own" },
    expected: /eu.rep.googleapis.com.v1.projects.heron.locations.eu.publishers.anthropic.models.claude-5:.*Bearer own/
  },
  {
    provider: "cloudflare-workers-ai",
    npm: "compatible",
    model: "@cf/llama",
    api: "https://cf.test/${CLOUDFLARE_ACCOUNT_ID}",
    env: { CLOUDFLARE_ACCOUNT_ID: "acc", CLOUDFLARE_API_KEY: "tok" },
    expected: /^https:..cf.test.acc.chat.*Bearer tok.*cloudflare-workers-ai/
  },
  {
    ...cloudflare,
    model: "anthropic/claude-4.5",
    options: { cacheTtl: 60 },
    expected: /com.v1.acc.gw .*Bearer tok.*cache-ttl":"60.*"provider":"anthropic".*"model":"claude-4-5"/
  },
  { ...cloudflare, model: "openai/gpt-5", expected: /com.v1.acc.gw .*"provider":"openai".*"model":"gpt-5"/ },
  { ...cloudflare, model: "workers-ai/@cf/llama", expected: /com.v1.acc.gw .*"model":"workers-ai.@cf.llama"/ },
  { ...cloudflare, model: "xai/grok", expected: /accounts.acc.ai.v1.chat.*Bearer tok.*"cf-aig-gateway-id":"gw"/ },
  { ...cloudflare, model: "m", env: {}, expected: /^CLOUDFLARE_ACCOUNT_ID and CLOUDFLARE_GATEWAY_ID missing/ },
  {
    ...cloudflare,
    model: "m",
    env: { ...gateway, CF_AIG_TOKEN: "" },
    expected: /^CLOUDFLARE_API_TOKEN .* is required/
  },
  {
    provider: "snowflake-cortex",
    npm: "compatible",
    model: "m",
    options: { account: "lab", token: "tok" },
    expected: /^https:..lab.snowflakecomputing.com.api.v2.cortex.v1.chat.*Bearer tok.*"max_completion_tokens":9/
  },
  {
    provider: "gitlab",
    npm: "gitlab",
    model: "duo-chat-sonnet-4-5",
    env: { GITLAB_TOKEN: "tok" },
    options: { instanceUrl: "https://lab.test" },
    expected: /^https:..lab.test.api.*Bearer tok.*duo_agent_platform/
  },
  { provider: "gitlab", npm: "gitlab", model: "m", env: { GITLAB_TOKEN: "" }, expected: /^GITLAB_TOKEN is missing/ }
]

it.live.each(cases)("$provider calls $model", ({ provider, npm, model, api = "", options, env = {}, expected }) =>
  Effect.gen(function* () {
    // Must happen before the provider service is built below, since the loaders get their tokens
    // and regions from the environment.
    for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
    const requests: string[] = []
    const fetch: typeof globalThis.fetch = async (url, init) => {
      // Joins URL, headers and body with spaces, so that one pattern can check all three.
      // `Headers` turns the names into lower case, hence "cf-aig-gateway-id" in the table.
      requests.push(`${url} ${JSON.stringify(Object.fromEntries(new Headers(init?.headers)))} ${init?.body}`)
      // The status ends the call after the request is recorded. The resulting failure doesn't
      // matter, as the request takes precedence in the check below.
      return new Response("{}", { status: 400 })
    }
    // Also covers code that calls the global `fetch` instead of the one in the options, so no case
    // reaches the network that way.
    vi.stubGlobal("fetch", fetch)
    // Yields the "Bearer ya29" that the table expects, without a sign-in at Google. The row with
    // its own `generateAuthToken` expects "own" instead.
    vi.spyOn(GoogleAuth.prototype, "getAccessToken").mockResolvedValue("ya29")

    const settings = { npm: Package[npm].npm, api, options: { ...options, fetch }, models: { [model]: {} } }
    // At another address than the service's own, keys of the environment are used only if the user names them.
    const entry = { ...settings, ...(api && { env: Object.keys(env) }) }
    // The limit of 9 tokens below is what the Snowflake row finds again as
    // "max_completion_tokens":9, after the loader has renamed the field.
    const prompt = [{ role: "user" as const, content: [{ type: "text" as const, text: "你好" }] }]
    // Becomes the message of whatever fails, be it the lookup of the model or the call, or an
    // empty string on success.
    const failure = yield* Effect.gen(function* () {
      const providers = yield* Provider
      const language = yield* providers.getLanguage(yield* providers.getModel(provider, model))
      yield* Effect.tryPromise({
        try: () => language.doStream({ prompt, maxOutputTokens: 9 }),
        catch: (error) => error as Error
      })
    }).pipe(
      Effect.match({ onFailure: ({ message }) => message, onSuccess: () => "" }),
      withConfig(Provider.node, { provider: { [provider]: entry } })
    )
    // Only the first request counts. The message is compared only if nothing was sent, as with
    // missing credentials.
    assert.match(requests[0] ?? failure, expected)
  })
)

// An empty prefix means that the id stays as it is, for instance because it already starts with
// "apac." or is an ARN. The same region can give different prefixes: in ap-southeast-2, the Claude
// model gets "au." and Nova gets "apac.".
it.each([
  ["us-east-1", "anthropic.claude-5", "us."],
  ["us-gov-west-1", "anthropic.claude-5", ""],
  ["eu-central-2", "anthropic.claude-5", ""],
  ["ap-southeast-2", "anthropic.claude-haiku-5", "au."],
  ["ap-southeast-2", "amazon.nova-pro", "apac."],
  ["ap-northeast-1", "amazon.nova-pro", "jp."],
  ["ap-northeast-1", "apac.amazon.nova-pro", ""],
  ["us-east-1", "arn:aws:bedrock:claude", ""]
])("Bedrock in %s calls %s with %j", (region, id, prefix) =>
  assert.strictEqual(inferenceProfile(id, region), prefix + id)
)

describe("Snowflake's responses", () => {
  // Sends a body through the `fetch` that the loader returns, while the `fetch` in the options
  // supplies the given response. The token must be in the options: with an OAuth credential alone,
  // the loader would return no `fetch`.
  const through = async (response: Response, body: object) => {
    const options = { account: "lab", token: "t", fetch: async () => response }
    const found = snowflake({ options, source: "config", credential: undefined, environment: {}, directory: "" })
    return (await (found.options!["fetch"] as typeof fetch)("", { body: JSON.stringify(body) })).text()
  }

  it("get a role, and keep a character that is split between two chunks", async () => {
    // The character takes three bytes in UTF-8 and is followed by two more, a quote and a brace.
    // Cutting off the last three bytes therefore leaves two of its bytes in the first chunk and
    // one in the second.
    const bytes = Buffer.from('data: {"role" : "","content":"鹭"}')
    const pieces = ReadableStream.from([bytes.subarray(0, -3), bytes.subarray(-3)])
    // The content type is required, because the loader returns other responses without adding
    // roles.
    const response = new Response(pieces, { headers: { "content-type": "text/event-stream" } })
    assert.strictEqual(await through(response, {}), 'data: {"role":"assistant","content":"鹭"}')
  })

  // The first two rows differ only in `stream`, which decides between an event stream with `delta`
  // and plain JSON with `message`. In the third, the error must arrive with its body still
  // readable, which works because the loader inspects a clone.
  it.each([
    ["Conversation Complete", true, /^data: .*"finish_reason":"stop","delta"/],
    ["Conversation Complete", false, /^{"choices":.*"finish_reason":"stop","message"/],
    ["bad field", true, /bad field/]
  ])("are corrected for the error %j (streaming: %s)", async (message, stream, expected) =>
    assert.match(await through(Response.json({ message }, { status: 400 }), { stream }), expected)
  )
})
