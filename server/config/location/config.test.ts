/*
 * Checks how configuration documents are read, ranked and turned into requests. The two tables
 * around decodeDocument pass in text and compare the whole result, so they also show what is
 * dropped from a document that is partly wrong. The live test between them writes real files,
 * builds ConfigV2 and Policy on a made-up Location, and looks at the order of the entries and at
 * the verdicts that follow from it. The last table needs neither files nor services: it calls the
 * converter of a provider package directly.
 */
import { rmSync, writeFileSync } from "node:fs"
import { join, relative } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { ConfigV2, latest } from "#server/config/location/config.ts"
import { decodeDocument } from "#server/config/location/document.ts"
import { Policy } from "#server/config/location/policy.ts"
import { lowererOf } from "#server/config/location/provider-options.ts"
import { contains, withSlashes } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { folderWith } from "#test/tool.ts"

describe("applies the denials of an invalid file", () => {
  // Expected where the denial itself is readable and something else in the file is wrong. The
  // allowance for bash in the first row must not survive.
  const denied = { action: "edit", resource: "*", effect: "deny" }
  // Expected where the permissions can't be understood: "never" is no effect, and the last row has
  // a full-width colon, which isn't JSON. A single rule that asks about everything replaces them,
  // so the readable denial in the third row isn't listed separately.
  const askForAll = { action: "*", resource: "*", effect: "ask" }
  it.effect.each<[string, object]>([
    ['{"permission": {"edit": "deny", "bash": "allow"}, "share": "always"}', denied],
    ['{"permissions": [{"action": "edit", "resource": "*", "effect": "deny"}], "snapshots": 1}', denied],
    ['{"permission": {"edit": "deny", "bash": "never"}}', askForAll],
    ['{"permission": {"edit"："deny"}}', askForAll]
  ])("%s", ([text, rule]) =>
    Effect.map(decodeDocument(text, "kestrune.json"), (info) =>
      assert.deepStrictEqual<unknown>(info?.permissions, [rule])
    )
  )
})

it.live("orders documents by precedence, skips invalid ones, and lets no project override the user's policy", () =>
  Effect.gen(function* () {
    // Takes pairs of effect and resource, in order. The order matters, as the verdicts below show.
    const policies = (...statements: readonly (readonly [string, string])[]) =>
      JSON.stringify({
        experimental: { policies: statements.map(([effect, resource]) => ({ action: "provider.*", effect, resource })) }
      })
    // This file lies in the configuration folder that Path names, outside the test's own folder.
    // The finalizer removes it even if an assertion fails, or it would affect later tests.
    const global = join(Path.config, "kestrune.json")
    writeFileSync(global, policies(["deny", "a*"], ["allow", "aws"]))
    yield* Effect.addFinalizer(() => Effect.sync(() => rmSync(global)))
    // The byte order mark and the trailing comma must be accepted. Three entries must be skipped
    // without an error: the share value that isn't valid, the broken JSON, and the plain file that
    // stands where a configuration folder could be.
    const root = folderWith({
      "kestrune.json": policies(["allow", "azure"]),
      ".kestrune/kestrune.json": '\uFEFF{"model": "lab/last",}',
      ".kestrune/kestrune.jsonc": '{"share": "always"}',
      "章/.kestrune": "a plain file",
      "章/kestrune.json": '{"model": "lab/first"}',
      "章/kestrune.jsonc": "{broken"
    })
    // The open folder is the inner one and the project is its parent, so files from both levels
    // count.
    const location = Layer.succeed(Location, { directory: join(root, "章"), project: { id: "p", directory: root } })
    yield* Effect.gen(function* () {
      const entries = yield* ConfigV2.use(({ entries }) => entries())
      // Other tests may have left a configuration folder in the home directory.
      const inProject = entries.flatMap(({ path = "" }) =>
        contains(root, path) ? withSlashes(relative(root, path)) : []
      )
      // From weakest to strongest: plain files from the outside in, then the file in the
      // configuration folder, then that folder itself.
      assert.deepStrictEqual(inProject, ["kestrune.json", "章/kestrune.json", ".kestrune/kestrune.json", ".kestrune"])
      // Both models are set, and the later entry wins: the outer .kestrune folder outranks the
      // plain file of the inner folder.
      assert.strictEqual(latest(entries, "model"), "lab/last")
      const { evaluate } = yield* Policy
      const verdicts = yield* Effect.forEach(["azure", "aws", "lab"], (id) => evaluate("provider.use", id, "allow"))
      // The user's "a*" denies azure, and the project's allowance can't lift that. For aws the
      // user's own later statement wins over "a*". No statement matches lab, so it gets the
      // fallback passed as third argument.
      assert.deepStrictEqual(verdicts, ["deny", "allow", "allow"])
    }).pipe(
      Effect.provide(LayerNode.compile(LayerNode.group([ConfigV2.node, Policy.node]), [[Location.node, location]]))
    )
  })
)

/**
 * The position of a rule is part of the expectation. Denials from tools come first, then those
 * from permission, then the permissions list, so a "deny" there follows an "ask" for the same
 * action.
 */
const rule = (action: string, resource: string, effect: string) => ({ action, resource, effect })
/**
 * Used for both prices of one model. The one for over 200k becomes a second cost entry with a tier
 * of 200,000, and each entry gains an empty cache.
 */
const price = { input: 1, output: 2 }

// Each row holds a written document and what must be read from it; undefined means that nothing
// usable is left. Wrong parts vanish alone: the mcp server with command 7 goes, the snapshot
// setting beside it stays. Where two places set the same thing, one wins: a temperature of 0.2 on
// the agent beats the 1 in its options, and mode b replaces agent b together with its steps.
// Limits become whole numbers that are exact, so 1000.7 turns into 1000 and 1e300 into the largest
// safe integer.
it.effect.each<[object, object | undefined]>([
  [
    { model: "a/b", compaction: { reserved: 1 } },
    { model: "a/b", compaction: {} }
  ],
  [{ skills: { paths: ["a"] } }, undefined],
  [{ plugins: ["p"], subagent_depth: 2 }, { plugins: ["p"] }],
  [{ snapshot: true, mcp: { a: { type: "local", command: 7 } } }, { snapshots: true }],
  [
    {
      model: { providerID: "a", model: "b" },
      agents: { x: { model: "a/b#high" } },
      mcp: { timeout: { request: 1, catalog: 2 } }
    },
    { model: "a/b", agents: { x: { model: "a/b", variant: "high" } }, mcp: { timeout: { request: 1, catalog: 2 } } }
  ],
  [
    { autoshare: true, snapshot: false, skills: ["https://a", "b"], plugin: [["p", { a: 1 }]], small_model: "a/b" },
    { share: "auto", snapshots: false, skills: ["b", "https://a"], plugins: [{ package: "p", options: { a: 1 } }] }
  ],
  [
    { permission: { bash: { "git *": "allow", "*": "ask" } }, tools: { write: false } },
    { permissions: [rule("edit", "*", "deny"), rule("bash", "git *", "allow"), rule("bash", "*", "ask")] }
  ],
  [
    {
      permission: { edit: "ask" },
      permissions: [rule("edit", "*", "deny")],
      agent: { a: { steps: 1, permission: { bash: "ask" }, permissions: [rule("bash", "*", "deny")] } }
    },
    {
      permissions: [rule("edit", "*", "ask"), rule("edit", "*", "deny")],
      agents: { a: { steps: 1, permissions: [rule("bash", "*", "ask"), rule("bash", "*", "deny")] } }
    }
  ],
  [
    {
      agent: { a: { temperature: 0.2, options: { temperature: 1 }, foo: 1 }, b: { steps: 1 } },
      mode: { b: { prompt: "P" } }
    },
    { agents: { a: { request: { body: { temperature: 0.2, foo: 1 } } }, b: { mode: "primary", system: "P" } } }
  ],
  [
    {
      snapshot: true,
      mcp: {
        off: { enabled: false },
        a: { type: "remote", url: "u", enabled: false, timeout: 5, oauth: { clientId: "i" } }
      }
    },
    {
      snapshots: true,
      mcp: {
        servers: { a: { type: "remote", url: "u", disabled: true, timeout: { request: 5 }, oauth: { client_id: "i" } } }
      }
    }
  ],
  [
    {
      provider: {
        lab: {
          npm: "@ai-sdk/openai",
          options: { baseURL: "u", apiKey: "k", timeout: 9 },
          models: {
            m: {
              tool_call: false,
              cost: { ...price, context_over_200k: price },
              limit: { context: 1000.7, output: 1e300 },
              variants: { high: { reasoningEffort: "high" }, off: { disabled: true } }
            }
          }
        }
      }
    },
    {
      providers: {
        lab: {
          api: { type: "aisdk", package: "@ai-sdk/openai", url: "u", settings: { timeout: 9 } },
          request: { headers: { Authorization: "Bearer k" } },
          models: {
            m: {
              capabilities: { tools: false, input: [], output: [] },
              cost: [
                { ...price, cache: {} },
                { tier: { type: "context", size: 200_000 }, ...price, cache: {} }
              ],
              limit: { context: 1000, output: Number.MAX_SAFE_INTEGER },
              variants: [{ id: "high", body: { reasoning: { effort: "high" } } }]
            }
          }
        }
      }
    }
  ]
])("reads %j", ([written, expected]) =>
  Effect.map(decodeDocument(JSON.stringify(written), ""), (info) => assert.deepStrictEqual<unknown>(info, expected))
)

// The package name selects the conversion. In the first row the verbosity has to join the text
// object that is already there, not replace it. The last name is one that every plain object
// inherits, so a lookup that ignores ownership would find a function there; the options must come
// back unchanged, as for a package without a conversion.
it.each<[string, Record<string, unknown>, object]>([
  [
    "@ai-sdk/azure",
    { textVerbosity: "low", text: { a: 1 }, maxTokens: 5 },
    { max_tokens: 5, text: { a: 1, verbosity: "low" } }
  ],
  [
    "@ai-sdk/anthropic",
    { taskBudget: 1, metadata: { userId: "u" } },
    { output_config: { task_budget: 1 }, metadata: { user_id: "u" } }
  ],
  ["@ai-sdk/google", { thinkingConfig: {}, topK: 1 }, { topK: 1, generationConfig: { thinkingConfig: {} } }],
  ["@ai-sdk/amazon-bedrock", { topK: 1 }, { additionalModelRequestFields: { topK: 1 } }],
  ["@ai-sdk/groq", { reasoningEffort: "low", topK: 1 }, { reasoning_effort: "low", topK: 1 }],
  ["constructor", { topK: 1 }, { topK: 1 }]
])("converts the options of %s to a request body", (npm, options, body) => {
  assert.deepStrictEqual<unknown>(lowererOf(npm).request(options), body)
})
