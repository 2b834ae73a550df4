// The configuration document, as files hold it and as the services read it.

import { Schema } from "effect"
import { JsonRecord } from "#common/json.ts"
import { PermissionAction } from "#common/permission.ts"

const text = Schema.String
const optional = Schema.optionalKey

const PermissionRuleConfig = Schema.Union([PermissionAction, Schema.Record(text, PermissionAction)])
export const PermissionConfig = Schema.Record(text, PermissionRuleConfig)
export type PermissionConfig = typeof PermissionConfig.Type

export const AgentConfig = Schema.Struct({
  model: optional(text),
  variant: optional(text),
  temperature: optional(Schema.Finite),
  top_p: optional(Schema.Finite),
  prompt: optional(text),
  disable: optional(Schema.Boolean),
  description: optional(text),
  mode: optional(Schema.Literals(["subagent", "primary", "all"])),
  hidden: optional(Schema.Boolean),
  options: optional(JsonRecord),
  color: optional(text),
  steps: optional(Schema.Int),
  permission: optional(PermissionConfig)
})
export type AgentConfig = typeof AgentConfig.Type

export const ProviderModelConfig = Schema.Struct({
  id: optional(text),
  name: optional(text),
  family: optional(text),
  release_date: optional(text),
  attachment: optional(Schema.Boolean),
  reasoning: optional(Schema.Boolean),
  temperature: optional(Schema.Boolean),
  tool_call: optional(Schema.Boolean),
  limit: optional(Schema.Struct({ context: Schema.Finite, input: optional(Schema.Finite), output: Schema.Finite })),
  options: optional(JsonRecord),
  headers: optional(Schema.Record(text, text))
})

export const ProviderConfig = Schema.Struct({
  api: optional(text),
  name: optional(text),
  env: optional(Schema.Array(text)),
  id: optional(text),
  npm: optional(text),
  whitelist: optional(Schema.Array(text)),
  blacklist: optional(Schema.Array(text)),
  options: optional(JsonRecord),
  models: optional(Schema.Record(text, ProviderModelConfig))
})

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
  experimental: optional(Schema.Struct({ continue_loop_on_deny: optional(Schema.Boolean) })),
  provider: optional(Schema.Record(text, ProviderConfig)),
  disabled_providers: optional(Schema.Array(text)),
  enabled_providers: optional(Schema.Array(text))
}).annotate({ identifier: "Config" })
export type ConfigInfo = typeof ConfigInfo.Type
