// The errors of a configuration. Clients recognise them by name.

import { Schema } from "effect"
import { ConfigIssue } from "#common/records/config/problem.ts"
import { NamedError } from "#common/records/named-error.ts"

const text = Schema.String

interface FileProblem {
  readonly path: string
  readonly message?: string
  readonly issues?: readonly (typeof ConfigIssue.Type)[]
}

export const problemOf = ({ message, issues = [] }: Omit<FileProblem, "path">) =>
  message ?? issues.map(({ path, message }) => `${path.join(".")}: ${message}`).join("; ")

const describe = (problem: FileProblem) => `${problem.path}: ${problemOf(problem)}`

export class ConfigJsonError extends NamedError.create("ConfigJsonError", { path: text, message: text }, describe) {}
export class ConfigInvalidError extends NamedError.create(
  "ConfigInvalidError",
  {
    path: text,
    message: Schema.optionalKey(text),
    issues: Schema.optionalKey(Schema.Array(ConfigIssue))
  },
  describe
) {}
export class ConfigFrontmatterError extends NamedError.create(
  "ConfigFrontmatterError",
  { path: text, message: text },
  describe
) {}
/** The configuration folder `path` contains a folder `dir`, which is probably a typo for `suggestion`. */
export class ConfigDirectoryTypoError extends NamedError.create(
  "ConfigDirectoryTypoError",
  { path: text, dir: text, suggestion: text },
  ({ path, dir, suggestion }) => `${path}: the folder "${dir}" should probably be called "${suggestion}"`
) {}
/** The organisation at `url` has refused the stored token. */
export class ConfigRemoteAuthError extends NamedError.create("ConfigRemoteAuthError", { url: text, message: text }) {}

/** The errors of a single file or text. */
export type ConfigError = ConfigJsonError | ConfigInvalidError
/** The errors of a Markdown file that defines an agent or a command. */
export type DefinitionError = ConfigFrontmatterError | ConfigInvalidError
