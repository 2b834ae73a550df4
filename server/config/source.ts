// Reads one configuration file or text.

import { dirname } from "node:path"
import { Effect, Record, Schema, SchemaIssue } from "effect"
import { ConfigInfo } from "#common/config/config.ts"
import { normalize } from "#server/config/agent/config.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { jsonc } from "#server/config/jsonc.ts"
import { type ConfigSource, substitute } from "#server/config/placeholder.ts"
import { FSUtil } from "#server/runtime/file-util.ts"

/** Nothing when there is no such file. */
export const readConfigFile = Effect.fnUntraced(function* (path: string) {
  // `mapError` keeps the original error as the cause and adds the path, so a read failure names
  // the file concerned.
  const fs = yield* FSUtil
  const text = yield* Effect.mapError(
    fs.readFileStringSafe(path),
    (cause) => new ConfigInvalidError({ path, message: cause.message }, { cause })
  )
  // A leading byte order mark is no part of the settings, so it is cut before parsing. An
  // undefined text passes through, which lets `loadFile` tell a missing file from an empty one.
  return text?.replace(/^\uFEFF/, "")
})

/**
 * Placeholders are filled in the raw text, before parsing, so a failed substitution ends the load
 * before `jsonc` runs.
 */
const parseConfig = (text: string, source: ConfigSource) =>
  Effect.flatMap(substitute(text, source), (filled) => jsonc(filled, source.path))

/**
 * With "all", decoding goes on after the first mistake, so one error can list several wrong
 * settings.
 */
const decode = Schema.decodeUnknownEffect(ConfigInfo, { errors: "all" })
const report = SchemaIssue.makeFormatterStandardSchemaV1()

/** Its reports name no values: they may be secrets. */
export const decodeConfig = (data: unknown, path: string) =>
  decode(data).pipe(
    Effect.mapError(
      ({ issue }) =>
        new ConfigInvalidError({
          path,
          issues: report(issue).issues.map(({ message, path = [] }) => ({ message, path: path.map(String) }))
        })
    ),
    Effect.map((config): ConfigInfo => ({
      ...config,
      ...(config.agent && { agent: Record.map(config.agent, normalize) }),
      ...(config.mode && { mode: Record.map(config.mode, normalize) })
    }))
  )

/**
 * Both steps get the same path, so syntax errors and schema errors point to the same source.
 */
export const loadText = (text: string, source: ConfigSource) =>
  Effect.flatMap(parseConfig(text, source), (data) => decodeConfig(data, source.path))

/** A missing file configures nothing. */
export const loadFile = Effect.fnUntraced(function* (path: string) {
  const text = yield* readConfigFile(path)
  // An empty file still goes through `loadText`, since just undefined counts as missing.
  return text === undefined ? {} : yield* loadText(text, { path, directory: dirname(path) })
})
