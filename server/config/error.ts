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
export class ConfigFrontmatterError extends NamedError.create("ConfigFrontmatterError", {
  path: text,
  message: text
}) {}
/** The configuration folder `path` holds a folder `dir` that was meant to be `suggestion`. */
export class ConfigDirectoryTypoError extends NamedError.create("ConfigDirectoryTypoError", {
  path: text,
  dir: text,
  suggestion: text
}) {}
/** The organisation at `url` no longer takes the stored sign-in for its settings. */
export class ConfigRemoteAuthError extends NamedError.create("ConfigRemoteAuthError", { url: text, message: text }) {}

/** What can be wrong with one text. */
export type ConfigError = ConfigJsonError | ConfigInvalidError
