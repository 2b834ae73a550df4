// The schema of the configuration, for files and for services.

import { Schema, SchemaTransformation } from "effect"
import { AttachmentConfig, FormatterConfig, WatcherConfig } from "#common/records/config/file.ts"
import { ProviderConfig } from "#common/records/config/provider.ts"
import { LspConfig, McpEntry } from "#common/records/config/server.ts"
import { openStruct, optional, positiveInt, text, texts } from "#common/records/config/value.ts"
import { JsonRecord } from "#common/records/json-schema.ts"
import { PermissionAction } from "#common/records/permission.ts"

const PermissionRuleConfig = Schema.Union([
  PermissionAction.annotate({ identifier: "PermissionActionConfig" }),
  Schema.Record(text, PermissionAction).annotate({ identifier: "PermissionObjectConfig" })
]).annotate({ identifier: "PermissionRuleConfig" })

const permissionsWithoutPatterns = ["todowrite", "question", "webfetch", "websearch", "doom_loop"]

/** The order of the rules matters: the last matching rule applies. */
const PermissionRules = Schema.Record(text, PermissionRuleConfig).check(
  Schema.makeFilter(
    (rules) =>
      permissionsWithoutPatterns
        .filter((name) => typeof rules[name] === "object")
        .map((name) => ({ path: [name], issue: `"${name}" takes one action and no patterns` })),
    { expected: "permission rules" }
  )
)

/** A file may also contain a single action for all permissions. */
export const PermissionConfig = Schema.Union([PermissionAction, PermissionRules])
  .pipe(
    Schema.decodeTo(
      Schema.toType(PermissionRules),
      SchemaTransformation.transform({
        decode: (config) => (typeof config === "string" ? { "*": config } : config),
        encode: (rules) => rules
      })
    )
  )
  .annotate({ identifier: "PermissionConfig" })
export type PermissionConfig = typeof PermissionConfig.Type

const ToolSwitches = Schema.Record(text, Schema.Boolean)

const color = /^(#[0-9a-fA-F]{6}|primary|secondary|accent|success|warning|error|info)$/

export const AgentConfig = openStruct({
  model: optional(text),
  variant: optional(
    text,
    "Default model variant for this agent (applies only when using the agent's configured model)."
  ),
  temperature: optional(Schema.Finite),
  top_p: optional(Schema.Finite),
  prompt: optional(text),
  tools: optional(ToolSwitches, "@deprecated Use 'permission' field instead"),
  disable: optional(Schema.Boolean),
  description: optional(text, "Description of when to use the agent"),
  mode: optional(Schema.Literals(["subagent", "primary", "all"])),
  hidden: optional(
    Schema.Boolean,
    "Hide this subagent from the @ autocomplete menu (default: false, only applies to mode: subagent)"
  ),
  options: optional(JsonRecord),
  color: optional(
    text.check(Schema.isPattern(color, { expected: "#RRGGBB or the name of a theme colour" })),
    "Hex color code (e.g., #FF5733) or theme color (e.g., primary)"
  ),
  steps: optional(positiveInt, "Maximum number of agentic iterations before forcing text-only response"),
  maxSteps: optional(positiveInt, "@deprecated Use 'steps' field instead."),
  permission: optional(PermissionConfig)
}).annotate({ identifier: "AgentConfig" })
export type AgentConfig = typeof AgentConfig.Type

export const CommandConfig = Schema.Struct({
  template: text,
  description: optional(text),
  agent: optional(text),
  model: optional(text),
  subtask: optional(Schema.Boolean)
})
export type CommandConfig = typeof CommandConfig.Type

/** A package name or a file path, with or without options. */
const PluginSpec = Schema.Union([text, Schema.Tuple([text, JsonRecord])])

export const PolicyInfo = Schema.Struct({
  action: text,
  effect: Schema.Literals(["allow", "deny"]).annotate({ identifier: "Policy.Effect" }),
  resource: text
}).annotate({ identifier: "Policy.Info" })
export type PolicyInfo = typeof PolicyInfo.Type

/** How much of a tool's output goes to the model. */
export const defaultToolOutput = { max_lines: 2000, max_bytes: 50 * 1024 }

/** Accepted with any value. The code that uses it validates it. */
const anyJson = optional(Schema.Json)

export const ConfigInfo = Schema.Struct({
  $schema: optional(text),
  shell: optional(text),
  model: optional(text),
  small_model: optional(text),
  default_agent: optional(text),
  share: optional(Schema.Literals(["manual", "auto", "disabled"])),
  username: optional(text),
  permission: optional(PermissionConfig),
  tools: optional(ToolSwitches),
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
  instructions: optional(texts),
  experimental: optional(
    openStruct({
      continue_loop_on_deny: optional(Schema.Boolean),
      mcp_timeout: optional(Schema.Natural, "Timeout in ms for requests to every MCP server that sets none of its own"),
      openTelemetry: optional(Schema.Boolean),
      policies: optional(Schema.Array(PolicyInfo))
    })
  ),
  provider: optional(Schema.Record(text, ProviderConfig)),
  disabled_providers: optional(texts),
  enabled_providers: optional(texts),
  autoshare: optional(Schema.Boolean),
  snapshot: optional(Schema.Boolean),
  subagent_depth: optional(Schema.Natural),
  lsp: optional(LspConfig),
  formatter: optional(FormatterConfig),
  attachment: optional(AttachmentConfig),
  watcher: optional(WatcherConfig),
  mcp: optional(Schema.Record(text, McpEntry)),
  command: optional(Schema.Record(text, CommandConfig)),
  skills: optional(Schema.Struct({ paths: optional(texts), urls: optional(texts) })),
  plugin: optional(Schema.Array(PluginSpec)),

  autoupdate: anyJson,
  enterprise: anyJson,
  layout: optional(Schema.Json, "@deprecated Always uses stretch layout."),
  logLevel: optional(Schema.Json, "Log level"),
  reference: anyJson,
  references: anyJson,
  server: optional(Schema.Json, "Server configuration for kestrune serve and web commands")
}).annotate({ identifier: "Config" })
export type ConfigInfo = typeof ConfigInfo.Type
