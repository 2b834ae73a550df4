// The configuration document, as files hold it and as the services read it.

import { Schema, SchemaTransformation } from "effect"
import { JsonRecord } from "#common/json.ts"
import { PermissionAction } from "#common/permission.ts"

/**
 * Accepts the empty string as well, so a reader that needs content has to test for it.
 */
const text = Schema.String
/**
 * The key may be missing, but a key that is present needs a value of the given type. An explicit
 * `undefined` doesn't count as missing.
 */
const optional = Schema.optionalKey
/**
 * For counts and durations where zero makes no sense: 1 passes, while 0, -1 and 1.5 fail.
 */
const positive = Schema.Int.check(Schema.isGreaterThan(0))
/** Kept as it is written; what reads it judges it. */
const anything = optional(Schema.Json)
/** An object that may have members beyond the ones named here. */
const open = <const Fields extends Schema.Struct.Fields>(fields: Fields) =>
  Schema.StructWithRest(Schema.Struct(fields), [Schema.Record(text, Schema.Unknown)])

/**
 * A rule is either one action, such as `"deny"`, or an object that gives an action to each
 * pattern, such as `{ "git *": "deny" }`.
 */
const PermissionRuleConfig = Schema.Union([
  PermissionAction.annotate({ identifier: "PermissionActionConfig" }),
  Schema.Record(text, PermissionAction).annotate({ identifier: "PermissionObjectConfig" })
]).annotate({ identifier: "PermissionRuleConfig" })

/**
 * The rule of these names can't depend on a pattern. `{ "webfetch": "deny" }` passes the filter of
 * `PermissionRules`, and `{ "webfetch": { "*": "deny" } }` is reported at the path `webfetch`. A
 * name that is absent raises no issue, as its type isn't "object".
 */
const judgedAsAWhole = ["todowrite", "question", "webfetch", "websearch", "doom_loop"]

/** The order of the entries counts: the last one that fits a call decides. */
const PermissionRules = Schema.Record(text, PermissionRuleConfig).check(
  Schema.makeFilter(
    (rules) =>
      judgedAsAWhole
        .filter((name) => typeof rules[name] === "object")
        .map((name) => ({ path: [name], issue: `"${name}" takes one action and no patterns` })),
    { expected: "permission rules" }
  )
)

/** A file may also give one action for everything. */
export const PermissionConfig = Schema.Union([PermissionAction, PermissionRules])
  .pipe(
    Schema.decodeTo(
      Schema.toType(PermissionRules),
      SchemaTransformation.transform({
        // `"deny"` becomes `{ "*": "deny" }`, and an object passes through as it is. Because of
        // this, services handle a single form of permissions.
        decode: (written) => (typeof written === "string" ? { "*": written } : written),
        // The short form isn't restored: a file's `"deny"` is encoded as `{ "*": "deny" }`, which
        // decodes to the same rules.
        encode: (rules) => rules
      })
    )
  )
  .annotate({ identifier: "PermissionConfig" })
/**
 * The decoded side, which is a record of rules. The single string exists just in files.
 */
export type PermissionConfig = typeof PermissionConfig.Type

/**
 * Anchored at both ends and blind to case: `#A1b2C3` and `Primary` match, but `#fff` and
 * `#11223344` don't.
 */
const color = /^(#[0-9a-f]{6}|primary|secondary|accent|success|warning|error|info)$/i

/**
 * No named member is required, so `{}` is a valid agent. Members without a name here are kept as
 * unknown values instead of being refused. The older and newer spellings may stand side by side:
 * the schema neither merges `tools` into `permission` nor `maxSteps` into `steps`, which leaves
 * that to the reader.
 */
export const AgentConfig = open({
  model: optional(text),
  variant: optional(text),
  temperature: optional(Schema.Finite),
  top_p: optional(Schema.Finite),
  prompt: optional(text),
  /** An older way to write `permission`. */
  tools: optional(Schema.Record(text, Schema.Boolean)),
  disable: optional(Schema.Boolean),
  description: optional(text),
  mode: optional(Schema.Literals(["subagent", "primary", "all"])),
  hidden: optional(Schema.Boolean),
  options: optional(JsonRecord),
  color: optional(text.check(Schema.isPattern(color, { expected: "#RRGGBB or the name of a theme colour" }))),
  steps: optional(positive),
  /** An older name of `steps`. */
  maxSteps: optional(positive),
  permission: optional(PermissionConfig)
}).annotate({ identifier: "AgentConfig" })
export type AgentConfig = typeof AgentConfig.Type

/**
 * Spread into both `cost` and its `context_over_200k`, so the two accept the same members, and
 * each needs its own `input` and `output`. A price of 0 passes.
 */
const prices = {
  input: Schema.Finite,
  output: Schema.Finite,
  cache_read: optional(Schema.Finite),
  cache_write: optional(Schema.Finite)
}
/**
 * Already optional, so `{ input: ["text"] }` is valid without `output`.
 */
const modalities = optional(Schema.Array(Schema.Literals(["text", "audio", "image", "video", "pdf"])))

/**
 * Each member may be missing, but some have required parts once they are given: `limit: { context:
 * 8000 }` fails, because `output` is absent, and `cost` needs both `input` and `output`.
 */
export const ProviderModelConfig = Schema.Struct({
  id: optional(text),
  name: optional(text),
  family: optional(text),
  release_date: optional(text),
  attachment: optional(Schema.Boolean),
  reasoning: optional(Schema.Boolean),
  temperature: optional(Schema.Boolean),
  tool_call: optional(Schema.Boolean),
  /** The field in which the model's thinking travels. */
  interleaved: optional(Schema.Union([Schema.Boolean, text, Schema.Struct({ field: text })])),
  /** Prices per million tokens. */
  cost: optional(Schema.Struct({ ...prices, context_over_200k: optional(Schema.Struct(prices)) })),
  limit: optional(Schema.Struct({ context: Schema.Finite, input: optional(Schema.Finite), output: Schema.Finite })),
  modalities: optional(Schema.Struct({ input: modalities, output: modalities })),
  experimental: optional(Schema.Boolean),
  status: optional(Schema.Literals(["alpha", "beta", "deprecated", "active"])),
  provider: optional(Schema.Struct({ npm: optional(text), api: optional(text) })),
  options: optional(JsonRecord),
  headers: optional(Schema.Record(text, text)),
  variants: optional(Schema.Record(text, open({ disabled: optional(Schema.Boolean) })))
})

/**
 * A missing key and `false` stay distinct for the reader. 0 and `true` fail.
 */
const timeoutMs = optional(Schema.Union([positive, Schema.Literal(false)]))

/**
 * Just `options` is open, so settings that one provider alone understands go there. A bad value in
 * one entry of `models` makes the whole provider fail to decode, and with it the document.
 */
export const ProviderConfig = Schema.Struct({
  api: optional(text),
  name: optional(text),
  env: optional(Schema.Array(text)),
  id: optional(text),
  npm: optional(text),
  whitelist: optional(Schema.Array(text)),
  blacklist: optional(Schema.Array(text)),
  options: optional(
    open({
      apiKey: optional(text),
      baseURL: optional(text),
      enterpriseUrl: optional(text),
      setCacheKey: optional(Schema.Boolean),
      timeout: timeoutMs,
      headerTimeout: timeoutMs,
      chunkTimeout: timeoutMs
    })
  ),
  models: optional(Schema.Record(text, ProviderModelConfig))
}).annotate({ identifier: "ProviderConfig" })

/**
 * Members fall into two groups. Those with a schema of their own are checked here, and one wrong
 * value among them fails the whole document. Those set to `anything` need only be JSON: `mcp: 5`
 * passes, and the code that reads the member has to check it. Giving such a member a stricter
 * schema would therefore reject files that decode today.
 */
export const ConfigInfo = Schema.Struct({
  $schema: optional(text),
  shell: optional(text),
  model: optional(text),
  small_model: optional(text),
  default_agent: optional(text),
  share: optional(Schema.Literals(["manual", "auto", "disabled"])),
  username: optional(text),
  permission: optional(PermissionConfig),
  agent: optional(Schema.Record(text, AgentConfig)),
  mode: optional(Schema.Record(text, AgentConfig)),
  tool_output: optional(Schema.Struct({ max_lines: optional(Schema.Int), max_bytes: optional(Schema.Int) })),
  compaction: optional(
    Schema.Struct({
      auto: optional(Schema.Boolean),
      prune: optional(Schema.Boolean),
      tail_turns: optional(Schema.Int),
      preserve_recent_tokens: optional(Schema.Int),
      reserved: optional(Schema.Int)
    })
  ),
  instructions: optional(Schema.Array(text)),
  experimental: optional(open({ continue_loop_on_deny: optional(Schema.Boolean) })),
  provider: optional(Schema.Record(text, ProviderConfig)),
  disabled_providers: optional(Schema.Array(text)),
  enabled_providers: optional(Schema.Array(text)),

  attachment: anything,
  autoshare: anything,
  autoupdate: anything,
  command: anything,
  enterprise: anything,
  formatter: anything,
  layout: anything,
  logLevel: anything,
  lsp: anything,
  mcp: anything,
  plugin: anything,
  reference: anything,
  references: anything,
  server: anything,
  skills: anything,
  snapshot: anything,
  subagent_depth: anything,
  tools: anything,
  watcher: anything
}).annotate({ identifier: "Config" })
/**
 * The decoded form: `permission` is a record here, even where the file holds one action.
 */
export type ConfigInfo = typeof ConfigInfo.Type
