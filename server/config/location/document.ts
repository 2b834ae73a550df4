// Parses a configuration file of either generation into a document of the second.

import { Effect, Record, Schema } from "effect"
import { isRecord } from "#common/json.ts"
import { isV1, migrate } from "#server/config/location/migration.ts"
import { ConfigInfoV2 } from "#server/config/location/schema.ts"
import { lower, lowerSelection } from "#server/config/lowering/lower.ts"
import { NativeSelection } from "#server/config/lowering/native.ts"
import { decodeConfig } from "#server/config/source/source.ts"
import { salvage } from "#server/config/text/jsonc.ts"
import { validate } from "#server/config/text/validate.ts"
import { withhold } from "#server/config/trust/withhold.ts"

export const decodeDocument = Effect.fnUntraced(function* (text: string, path: string, isHeld = false) {
  const { value, errors } = salvage(text.replace(/^\uFEFF/, ""))
  if (errors.length === 0) return yield* decodeSettings(isHeld ? withhold(value).kept : value, path)
  yield* skip(path, "no valid JSON")
  // The parser can't read rules after a full-width colon or quotation mark.
  return /\b(deny|ask)\b/.test(text) ? { permissions: [askAlways] } : undefined
})

/**
 * Validates settings. If they are invalid, their permission rules still apply, except for those that allow something.
 */
export const decodeSettings = Effect.fnUntraced(function* (value: unknown, path: string) {
  const info = yield* decodeAll(value, path)
  if (info !== undefined || !isRecord(value)) return info
  const agents = Record.map(
    Record.filter(value, (_, key) => ["agent", "agents", "mode"].includes(key)),
    rulesOfEach
  )
  const rules = { ...rulesIn(value), ...Record.filter(agents, (rules) => !Record.isEmptyRecord(rules)) }
  if (Record.isEmptyRecord(rules)) return undefined
  const readable = yield* decodeAll(rules, path)
  return readable === undefined ? { permissions: [askAlways] } : withoutAllowed(readable)
})

const rulesIn = (settings: unknown) =>
  Record.filter(isRecord(settings) ? settings : {}, (_, key) => ["permission", "permissions", "tools"].includes(key))

const rulesOfEach = (agents: unknown) =>
  Record.filter(Record.map(isRecord(agents) ? agents : {}, rulesIn), (rules) => !Record.isEmptyRecord(rules))

function withoutAllowed({ permissions = [], agents = {} }: ConfigInfoV2): ConfigInfoV2 {
  const forbidden = (rules: typeof permissions = []) => rules.filter(({ effect }) => effect !== "allow")
  return {
    permissions: forbidden(permissions),
    agents: Record.map(agents, ({ permissions }) => ({ permissions: forbidden(permissions) }))
  }
}

/** Replaces unreadable rules. */
const askAlways = { action: "*", resource: "*", effect: "ask" } as const

const decodeAll = (value: unknown, path: string) =>
  Effect.gen(function* () {
    const data = isV1(value) ? migrate(yield* decodeConfig((yield* lower(value, path)).value, path)) : value
    return yield* validate(ConfigInfoV2, withPlainModels(data), path)
  }).pipe(
    Effect.catch(({ data: { message, issues = [] } }) =>
      skip(path, message ?? issues.map(({ path, message }) => `${path.join(".")}: ${message}`).join("; "))
    )
  )

/** Logs an invalid file and skips it. */
const skip = (path: string, reason: string) =>
  Effect.as(Effect.logWarning("file skipped by the location's configuration", { path, reason }), undefined)

/** Normalizes models, which may include their variant or be an object, to "provider/model" and `variant`. */
function withPlainModels(document: unknown) {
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
