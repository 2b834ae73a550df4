// The schema of a configuration document of the second generation.

import { Schema } from "effect"
import { CommandConfig, PolicyInfo } from "#common/records/config/config.ts"
import { AttachmentConfig, FormatterConfig, WatcherConfig } from "#common/records/config/file.ts"
import { LspServerEntry } from "#common/records/config/server.ts"
import { optional, text, texts } from "#common/records/config/value.ts"
import { JsonRecord } from "#common/records/json-schema.ts"
import { PermissionAction } from "#common/records/permission.ts"
import { NativeAgent, NativeServer, NativeTimeout, requestFields } from "#server/config/lowering/native.ts"

const flag = optional(Schema.Boolean)
const count = optional(Schema.Int)
const mapOf = <Value extends Schema.Top>(value: Value) => optional(Schema.Record(text, value))

const permissions = optional(Schema.Array(Schema.Struct({ action: text, resource: text, effect: PermissionAction })))

export const AgentEntry = Schema.Struct({
  ...NativeAgent.fields,
  model: optional(text),
  color: optional(text),
  permissions
})
const CommandEntry = Schema.Struct({ ...CommandConfig.fields, variant: optional(text) })

const referenceFields = { branch: optional(text), description: optional(text), hidden: flag }
const ReferenceEntry = Schema.Union([
  text,
  Schema.Struct({ path: text, ...referenceFields }),
  Schema.Struct({ repository: text, ...referenceFields })
])

const apiFields = { url: optional(text), settings: optional(JsonRecord) }
const aisdk = { type: Schema.Literal("aisdk"), package: text, ...apiFields }
const native = { type: Schema.Literal("native"), ...apiFields }

const Cost = Schema.Struct({
  tier: optional(Schema.Struct({ type: Schema.Literal("context"), size: Schema.Int })),
  input: Schema.Finite,
  output: Schema.Finite,
  cache: optional(Schema.Struct({ read: optional(Schema.Finite), write: optional(Schema.Finite) }))
}).annotate({ identifier: "ConfigV2.Model.Cost" })

const Model = Schema.Struct({
  family: optional(text),
  name: optional(text),
  api: optional(
    Schema.Union([
      Schema.Struct({ id: optional(text), ...aisdk }),
      Schema.Struct({ id: optional(text), ...native }),
      Schema.Struct({ id: text })
    ])
  ),
  capabilities: optional(Schema.Struct({ tools: Schema.Boolean, input: texts, output: texts })),
  request: optional(Schema.Struct({ ...requestFields, variant: optional(text) })),
  variants: optional(Schema.Array(Schema.Struct({ id: text, ...requestFields }))),
  cost: optional(Schema.Union([Cost, Schema.Array(Cost)])),
  disabled: flag,
  limit: optional(Schema.Struct({ context: count, input: count, output: count }))
}).annotate({ identifier: "ConfigV2.Model" })

const Provider = Schema.Struct({
  name: optional(text),
  env: optional(texts),
  api: optional(Schema.Union([Schema.Struct(aisdk), Schema.Struct(native)])),
  request: optional(Schema.Struct(requestFields)),
  models: mapOf(Model)
}).annotate({ identifier: "ConfigV2.Provider" })

export const ConfigInfoV2 = Schema.Struct({
  $schema: optional(text),
  shell: optional(text),
  model: optional(text),
  default_agent: optional(text),
  autoupdate: optional(Schema.Union([Schema.Boolean, Schema.Literal("notify")])),
  share: optional(Schema.Literals(["manual", "auto", "disabled"])),
  enterprise: optional(Schema.Struct({ url: optional(text) })),
  username: optional(text),
  permissions,
  agents: mapOf(AgentEntry),
  snapshots: flag,
  watcher: optional(WatcherConfig),
  formatter: optional(FormatterConfig),
  lsp: optional(Schema.Union([Schema.Boolean, Schema.Record(text, LspServerEntry)])),
  attachments: optional(AttachmentConfig),
  tool_output: optional(Schema.Struct({ max_lines: count, max_bytes: count })),
  mcp: optional(Schema.Struct({ timeout: optional(NativeTimeout), servers: mapOf(NativeServer) })),
  compaction: optional(
    Schema.Struct({ auto: flag, prune: flag, keep: optional(Schema.Struct({ tokens: count })), buffer: count })
  ),
  skills: optional(texts),
  commands: mapOf(CommandEntry),
  instructions: optional(texts),
  references: mapOf(ReferenceEntry),
  plugins: optional(
    Schema.Array(Schema.Union([text, Schema.Struct({ package: text, options: optional(JsonRecord) })]))
  ),
  experimental: optional(Schema.Struct({ policies: optional(Schema.Array(PolicyInfo)) })),
  providers: mapOf(Provider)
}).annotate({ identifier: "Config.Info" })
export type ConfigInfoV2 = typeof ConfigInfoV2.Type
