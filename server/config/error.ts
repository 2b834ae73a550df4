// What can be wrong with a configuration; clients show these by name.

import { Schema } from "effect"
import { NamedError } from "#common/named-error.ts"

const text = Schema.String

export class ConfigJsonError extends NamedError.create("ConfigJsonError", { path: text, message: text }) {}
export class ConfigInvalidError extends NamedError.create("ConfigInvalidError", {
  path: text,
  message: Schema.optionalKey(text),
  issues: Schema.optionalKey(Schema.Array(Schema.Struct({ message: text, path: Schema.Array(text) })))
}) {}

export type ConfigError = ConfigJsonError | ConfigInvalidError
