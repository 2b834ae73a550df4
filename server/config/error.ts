// The errors of a configuration. Clients recognise them by name.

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
/** The configuration folder `path` contains a folder `dir`, which is probably a typo for `suggestion`. */
export class ConfigDirectoryTypoError extends NamedError.create("ConfigDirectoryTypoError", {
  path: text,
  dir: text,
  suggestion: text
}) {}
/** The organisation at `url` has refused the stored token. */
export class ConfigRemoteAuthError extends NamedError.create("ConfigRemoteAuthError", { url: text, message: text }) {}

/** The errors of a single file or text. */
export type ConfigError = ConfigJsonError | ConfigInvalidError
