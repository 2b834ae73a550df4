// Information about the server, and log entries that clients send to it.

import { Schema } from "effect"
import { JsonRecord } from "#common/records/json-schema.ts"

const text = Schema.String

export const GlobalHealth = Schema.Struct({ healthy: Schema.Literal(true), version: text }).annotate({
  identifier: "GlobalHealth",
  description: "Health information"
})
export type GlobalHealth = typeof GlobalHealth.Type

const semanticVersion = /^\d+\.\d+\.\d+(-[\dA-Za-z-]+(\.[\dA-Za-z-]+)*)?(\+[\dA-Za-z.-]+)?$/
const version = text.check(Schema.isPattern(semanticVersion, { expected: "a semantic version" }))
export const GlobalUpgradeInput = Schema.Struct({
  target: version.annotate({ description: "The version to install" })
}).annotate({ identifier: "GlobalUpgradeInput" })

const Upgraded = Schema.Struct({ success: Schema.Literal(true), version: text })
const NotUpgraded = Schema.Struct({ success: Schema.Literal(false), error: text })
export const GlobalUpgradeResult = Schema.Union([Upgraded, NotUpgraded]).annotate({ identifier: "GlobalUpgradeResult" })
export type GlobalUpgradeResult = typeof GlobalUpgradeResult.Type

export const Paths = Schema.Struct({ home: text, state: text, config: text, worktree: text, directory: text }).annotate(
  {
    identifier: "Path"
  }
)
export type Paths = typeof Paths.Type

/** The experimental features that are switched on. */
export const Capabilities = Schema.Struct({
  backgroundSubagents: Schema.Boolean,
  lspTool: Schema.Boolean,
  planMode: Schema.Boolean
}).annotate({ identifier: "ExperimentalCapabilities" })
export type Capabilities = typeof Capabilities.Type

export const LogInput = Schema.Struct({
  service: text.annotate({ description: "Service name for the log entry" }),
  level: Schema.Literals(["debug", "info", "error", "warn"]).annotate({ description: "Log level" }),
  message: text.annotate({ description: "Log message" }),
  extra: Schema.optionalKey(JsonRecord.annotate({ description: "Additional metadata for the log entry" }))
})
export type LogInput = typeof LogInput.Type
