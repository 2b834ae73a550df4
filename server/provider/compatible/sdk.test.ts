/*
 * Runs the SDK against a scripted model server, and checks both what the server received and what
 * the caller gets back. Each test first tells the server what to say, then makes its calls, and
 * only then reads the recorded requests. The first test covers what the two protocols share; the
 * two groups after it cover reasoning and its token in the chat model, and the features of models
 * and provider tools in the responses model.
 */
import type { LanguageModelV4, LanguageModelV4CallOptions } from "@ai-sdk/provider"
import { assert, describe, it } from "@effect/vitest"
import { Effect } from "effect"
import { createOpenaiCompatible, type Settings } from "#server/provider/compatible/sdk.ts"
import { type ReplyItem, type ScriptedModel, startModel } from "#test/stand-in/model.ts"

type SDK = ReturnType<typeof createOpenaiCompatible>

/**
 * The server is started anew for each test, so `server.requests` holds only that test's calls. If
 * the test's promise rejects, Effect.promise turns this into a defect, which fails the test.
 */
const withSDK = (test: (sdk: SDK, server: ScriptedModel) => Promise<void>, settings: Settings = {}) =>
  Effect.flatMap(startModel, (server) =>
    Effect.promise(() => test(createOpenaiCompatible({ baseURL: `${server.url}/`, ...settings }), server))
  )

/**
 * The system message comes first, so the role of the first input item shows how a model's system
 * messages are handled.
 */
const prompt: LanguageModelV4CallOptions["prompt"] = [
  { role: "system", content: "Be short." },
  { role: "user", content: [{ type: "text", text: "你好" }] }
]
/**
 * Reads the stream to its end before returning, so the request is complete and recorded when a
 * test looks at it.
 */
async function stream(model: LanguageModelV4, options: Partial<LanguageModelV4CallOptions> = {}): Promise<any[]> {
  const parts = []
  for await (const part of (await model.doStream({ prompt, ...options })).stream) parts.push(part)
  return parts
}
/**
 * Spread into the last event of a stream or into a whole body, this is where the billed amount of
 * 5 in the tests comes from.
 */
const bill = { copilot_usage: { total_nano_aiu: 5 } }

it.live("sends key, headers and user agent in both protocols", () =>
  withSDK(
    async (sdk, server) => {
      server.say("好", "好")
      const models = [sdk("m1"), sdk.responses("m1")]
      // The calls run one after the other, so the recorded requests are in the order of `models`.
      for (const model of models) await stream(model, { headers: { "user-agent": "toolkit" } })
      assert.deepStrictEqual(
        models.map(({ provider }) => provider),
        ["lab.chat", "lab.responses"]
      )
      assert.deepStrictEqual(
        server.requests.map(({ url }) => url),
        ["/v1/chat/completions", "/v1/responses"]
      )
      // The configured Authorization header wins over the one that `apiKey` would give. The
      // configured user agent stays in front, although the call names its own.
      for (const { headers } of server.requests) {
        assert.strictEqual(headers.authorization, "Token own")
        assert.match(`${headers["user-agent"]}`, /^heron\/1 kestrune-openai-compatible\/\d/)
      }
      // A lone slash counts as no address at all.
      assert.throws(() => createOpenaiCompatible({ baseURL: "/" }), "baseURL is required")
    },
    { name: "lab", apiKey: "k-1", headers: { Authorization: "Token own", "User-Agent": "heron/1" } }
  )
)

describe("the chat model", () => {
  // Wraps a change in the event shape that `thinkingIn` reads: the first of `choices`, then its
  // `delta`.
  const delta = (delta: object): ReplyItem => ({ event: { choices: [{ delta }] } })
  const token = { reasoning_opaque: "t" }
  const call = { index: 0, id: "c", function: { name: "read", arguments: "{}" } }

  // In `ends`, "+t" marks the part that carries the token. It goes to the next part that ends:
  // with text after reasoning, the new text first closes the reasoning, which takes the token, so
  // "text-end" has none. A token on its own has no part to wait for, and an empty reasoning part
  // is made for it at the finish.
  it.live.each<readonly [when: string, said: readonly ReplyItem[], ends: string]>([
    [
      "with reasoning",
      [delta({ reasoning_text: "嗯" }), delta({ reasoning_text: "哦", ...token }), "好"],
      "reasoning-end+t text-end"
    ],
    [
      "with the text after reasoning",
      [delta({ reasoning_text: "嗯" }), delta({ content: "好", ...token })],
      "reasoning-end+t text-end"
    ],
    ["with text only", ["好", delta(token)], "text-end+t"],
    ["with a call", [delta({ tool_calls: [call], ...token })], "tool-call+t"],
    ["on its own", [delta(token)], "reasoning-end+t"]
  ])("keeps a token that comes %s", ([, said, ends]) =>
    withSDK(async (sdk, server) => {
      server.say(said)
      // The filter lets "raw" through although no case expects it. The server's raw events are
      // requested internally, and one that reached a caller who hasn't asked for them would show
      // up in the joined string.
      const ended = (await stream(sdk.chat("m1")))
        .filter(({ type }) => /^(reasoning-end|text-end|tool-call|raw)$/.test(type))
        .map(({ type, providerMetadata }) =>
          [type, providerMetadata?.copilot.reasoningOpaque].filter(Boolean).join("+")
        )
      assert.strictEqual(ended.join(" "), ends)
    })
  )

  it.live("streams reasoning and the billed amount, and sends no options of the Responses protocol", () =>
    withSDK(async (sdk, server) => {
      // The last event has an empty `choices`, so reading the reasoning from it has to yield
      // nothing instead of failing.
      server.say([delta({ reasoning_text: "嗯" }), "好", { event: { choices: [], ...bill } }])
      // Four options, four outcomes to tell apart: the effort is renamed, the summary and `store`
      // are removed, and the unknown `thinking_budget` is sent under its own name.
      const copilot = { reasoningEffort: "low", reasoningSummary: "auto", store: false, thinking_budget: 9 }
      const parts = await stream(sdk.chat("m1"), { providerOptions: { copilot } })
      const deltas = parts.filter(({ delta }) => delta).map(({ type, delta }) => `${type} ${delta}`)
      assert.deepStrictEqual(deltas, ["reasoning-delta 嗯", "text-delta 好"])
      assert.strictEqual(parts.at(-1).providerMetadata.copilot.totalNanoAiu, 5)
      // The messages are set aside so that the rest can be compared exactly; an option that
      // slipped through would fail the comparison.
      const { messages: _, ...settings } = server.requests[0]!.body
      const streamed = { stream: true, stream_options: { include_usage: true } }
      assert.deepStrictEqual(settings, { model: "m1", reasoning_effort: "low", thinking_budget: 9, ...streamed })
    })
  )

  it.live("reads a response that isn't streamed", () =>
    withSDK(async (sdk, server) => {
      const message = { role: "assistant", content: "好", reasoning_text: "嗯", ...token }
      server.say({
        status: 200,
        body: { choices: [{ message, finish_reason: "stop" }], usage: { prompt_tokens: 3 }, ...bill }
      })
      const { content, usage, providerMetadata } = await sdk.chat("m1").doGenerate({ prompt })
      // The token is attached to the first part only, which is the reasoning placed before the
      // text.
      assert.deepStrictEqual(content, [
        { type: "reasoning", text: "嗯", providerMetadata: { copilot: { reasoningOpaque: "t" } } },
        { type: "text", text: "好" }
      ])
      assert.deepStrictEqual([usage.inputTokens.total, providerMetadata], [3, { copilot: { totalNanoAiu: 5 } }])
    })
  )
})

describe("the responses model", () => {
  // `thinks` tells whether the reasoning effort is sent, and `tiers` lists the service tiers that
  // are granted. For "o1-mini" the first role is "user", because its system message is removed.
  it.live.each<readonly [id: string, firstRole: string, thinks: boolean, tiers: readonly string[]]>([
    ["gpt-5-chat-latest", "system", false, []],
    ["gpt-5-nano", "developer", true, ["flex"]],
    ["gpt-5.9-new", "developer", true, ["flex", "priority"]],
    ["gpt-4.1", "system", false, ["priority"]],
    ["o1-mini", "user", true, []],
    ["codex-mini", "developer", true, []]
  ])("knows the features of %s", ([id, firstRole, thinks, tiers]) =>
    withSDK(async (sdk, server) => {
      for (const serviceTier of ["flex", "priority"]) {
        server.say("好")
        const providerOptions = { copilot: { serviceTier, reasoningEffort: "low" } }
        // The warnings are in the first part of the stream.
        const [{ warnings }] = await stream(sdk.responses(id), { providerOptions })
        const { input, reasoning, service_tier } = server.requests.at(-1)!.body
        const isGranted = tiers.includes(serviceTier)
        // An effort without a summary also proves that the null default for `reasoningSummary`
        // works. Only warnings about the tier are counted, since the toolkit may add others, and a
        // refused tier must be both absent from the body and warned about.
        assert.deepStrictEqual(
          [input[0].role, reasoning, service_tier, warnings.some(({ feature }: any) => feature === "serviceTier")],
          [firstRole, thinks ? { effort: "low" } : undefined, isGranted ? serviceTier : undefined, !isGranted]
        )
      }
    })
  )

  it.live("sends provider tools, and reads a response that has used one", () =>
    withSDK(async (sdk, server) => {
      // Each key serves as the tool's name and as the end of its id. The arguments are in camel
      // case here and must arrive in snake case, some of them under another name, such as
      // `ranking` as `ranking_options`.
      const args = {
        local_shell: {},
        code_interpreter: { container: { fileIds: ["f"] } },
        file_search: { vectorStoreIds: ["v"], ranking: { scoreThreshold: 0.5 } },
        web_search: { filters: { allowedDomains: ["lab.test"] } },
        web_search_preview: { searchContextSize: "low" },
        image_generation: { outputFormat: "png" }
      }
      const tools = Object.entries(args).map(([name, args]) => ({
        type: "provider" as const,
        id: `openai.${name}` as const,
        name,
        args
      }))
      // This single output item becomes two parts of the content, a call and its result, because
      // the server has already run the tool.
      const output = [{ type: "image_generation_call", id: "i", result: "AAAA" }]
      server.say({ status: 200, body: { id: "r", output, usage: { input_tokens: 1, output_tokens: 1 }, ...bill } })
      const { content, providerMetadata } = await sdk.responses("gpt-5").doGenerate({ prompt, tools })
      assert.deepStrictEqual(server.requests[0]!.body.tools, [
        { type: "local_shell" },
        { type: "code_interpreter", container: { type: "auto", file_ids: ["f"] } },
        { type: "file_search", vector_store_ids: ["v"], ranking_options: { score_threshold: 0.5 } },
        { type: "web_search", filters: { allowed_domains: ["lab.test"] } },
        { type: "web_search_preview", search_context_size: "low" },
        { type: "image_generation", output_format: "png" }
      ])
      assert.deepInclude(content[0], { type: "tool-call", toolName: "image_generation", providerExecuted: true })
      assert.deepInclude(content[1], { type: "tool-result", result: { result: "AAAA" } })
      // The response id comes from the toolkit under "openai", and the amount is added by us.
      // Finding both under "copilot" shows that neither step overwrites the other.
      assert.deepInclude(providerMetadata?.["copilot"], { responseId: "r", totalNanoAiu: 5 })
    })
  )
})
