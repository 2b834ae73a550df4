// Reads the text of a configuration file of either generation as a document of the second.

import { Effect, Record, Schema } from "effect"
import { isRecord } from "#common/json.ts"
import { lower, lowerSelection } from "#server/config/lowering/lower.ts"
import { NativeSelection } from "#server/config/lowering/native.ts"
import { decodeConfig } from "#server/config/source/source.ts"
import { salvage } from "#server/config/text/jsonc.ts"
import { validate } from "#server/config/text/validate.ts"
import { isV1, migrate } from "#server/config/v2/migration.ts"
import { ConfigInfoV2 } from "#server/config/v2/schema.ts"

export const decodeDocument = (text: string, path: string) => {
  const { value, errors } = salvage(text.replace(/^\uFEFF/, ""))
  return errors.length > 0 ? skip(path, "no valid JSON") : decodeSettings(value, path)
}

export const decodeSettings = (value: unknown, path: string) =>
  Effect.gen(function* () {
    const data = isV1(value) ? migrate(yield* decodeConfig((yield* lower(value, path)).value, path)) : value
    return yield* validate(ConfigInfoV2, withPlainModels(data), path)
  }).pipe(
    Effect.catch(({ data: { message, issues = [] } }) =>
      skip(path, message ?? issues.map(({ path, message }) => `${path.join(".")}: ${message}`).join("; "))
    )
  )

/** What has a mistake is left out whole. It may have held a prohibition, so the log names it. */
const skip = (path: string, reason: string) =>
  Effect.as(Effect.logWarning("file skipped by the location's configuration", { path, reason }), undefined)

/** A model may be written with its variant, or in its parts; readers get "provider/model" and `variant`. */
const withPlainModels = (document: unknown) => {
  if (!isRecord(document)) return document
  const each = (entries: unknown) => (isRecord(entries) ? Record.map(entries, withPlainModel) : entries)
  return Record.map(withPlainModel(document), (value, key) =>
    ["agents", "commands"].includes(key) ? each(value) : value
  )
}

const withPlainModel = <Entry>(entry: Entry) =>
  isRecord(entry) && Schema.is(NativeSelection)(entry["model"])
    ? { ...entry, ...lowerSelection(entry["model"]) }
    : entry
