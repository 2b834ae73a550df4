// Parses a configuration file of either generation into a document of the second.

import { Effect, Record, Schema } from "effect"
import { isRecord, type JsonRecord, recordOf } from "#common/json.ts"
import { problemOf } from "#server/config/error.ts"
import { isV1, migrate } from "#server/config/location/migration.ts"
import { ConfigInfoV2 } from "#server/config/location/schema.ts"
import { agentKeys, lower, lowerSelection, OmitNativeRules } from "#server/config/lowering/lower.ts"
import { NativeSelection } from "#server/config/lowering/native.ts"
import { decodeFile } from "#server/config/source/source.ts"
import { parseJsonc } from "#server/config/text/jsonc.ts"
import { validateSettings } from "#server/config/text/validate.ts"
import { withhold } from "#server/config/trust/withhold.ts"

export const decodeDocument = Effect.fnUntraced(function* (text: string, path: string, isHeld = false) {
  const { value, errors } = parseJsonc(text.replace(/^\uFEFF/, ""))
  if (errors.length === 0) return yield* decodeSettings(isHeld ? withhold(value).kept : value, path)
  yield* logSkippedSettings(path, "no valid JSON")
  // The parser can't read rules after a full-width colon or quotation mark.
  return /\b(deny|ask)\b/.test(text) ? { permissions: [askAlways] } : undefined
})

/**
 * Validates settings. If they are invalid, their permission rules still apply, except for those that allow something.
 */
export const decodeSettings = Effect.fnUntraced(function* (value: unknown, path: string) {
  const info = yield* decodeValidSettings(value, path)
  if (info !== undefined || !isRecord(value)) return info
  const agents = Record.map(
    Record.filter(value, (_, key) => agentKeys.includes(key)),
    rulesOfEach
  )
  const rules = { ...rulesIn(value), ...Record.filter(agents, (rules) => !Record.isEmptyRecord(rules)) }
  if (Record.isEmptyRecord(rules)) return undefined
  const decodedRules = yield* decodeValidSettings(rules, path)
  return decodedRules === undefined ? { permissions: [askAlways] } : withoutAllowed(decodedRules)
})

const rulesIn = (settings: unknown) =>
  Record.filter(isRecord(settings) ? settings : {}, (_, key) => ["permission", "permissions", "tools"].includes(key))

const rulesOfEach = (agents: unknown) =>
  Record.filter(Record.map(isRecord(agents) ? agents : {}, rulesIn), (rules) => !Record.isEmptyRecord(rules))

function withoutAllowed({ permissions = [], agents = {} }: ConfigInfoV2): ConfigInfoV2 {
  const withoutAllow = (rules: typeof permissions = []) => rules.filter(({ effect }) => effect !== "allow")
  return {
    permissions: withoutAllow(permissions),
    agents: Record.map(agents, ({ permissions }) => ({ permissions: withoutAllow(permissions) }))
  }
}

/** Replaces unreadable rules. */
const askAlways = { action: "*", resource: "*", effect: "ask" } as const

/** Returns undefined for invalid settings. */
export const decodeValidSettings = (value: unknown, path: string) =>
  Effect.gen(function* () {
    const data = isV1(value) ? yield* convertFirstGeneration(value, path) : value
    return yield* validateSettings(ConfigInfoV2, withPlainModels(data), path)
  }).pipe(Effect.catch(({ data }) => logSkippedSettings(path, problemOf(data))))

/** Converts a document with settings of the first generation. Rules of the second one have no equivalent there. */
const convertFirstGeneration = Effect.fnUntraced(function* (value: JsonRecord, path: string) {
  const { value: lowered } = yield* Effect.provideService(lower(value, path), OmitNativeRules, true)
  const { info } = yield* decodeFile(lowered, path)
  const converted = migrate(info)
  const agents = { ...recordOf(converted["agents"]) }
  for (const [name, agent] of agentKeys.flatMap((key) => Object.entries(recordOf(value[key])))) {
    if (Object.hasOwn(recordOf(agent), "permissions")) agents[name] = withRulesOf(recordOf(agents[name]), agent)
  }
  return { ...withRulesOf(converted, value), ...(!Record.isEmptyRecord(agents) && { agents }) }
})

/** The last matching rule applies, so those of the second generation override the others. */
function withRulesOf(settings: JsonRecord, native: unknown) {
  const { permissions: convertedRules = [] } = settings
  const { permissions = [] } = recordOf(native)
  // An invalid value is kept for the validation.
  const rules =
    Array.isArray(convertedRules) && Array.isArray(permissions) ? [...convertedRules, ...permissions] : permissions
  return Array.isArray(rules) && rules.length === 0 ? settings : { ...settings, permissions: rules }
}

/** Logs an invalid file and skips it. */
const logSkippedSettings = (path: string, reason: string) =>
  Effect.as(Effect.logWarning("file skipped by the location's configuration", { path, reason }), undefined)

/** Normalizes models, which may include their variant or be an object, to "provider/model" and `variant`. */
function withPlainModels(document: unknown) {
  if (!isRecord(document)) return document
  const normalizeEntries = (entries: unknown) => (isRecord(entries) ? Record.map(entries, withPlainModel) : entries)
  return Record.map(withPlainModel(document), (value, key) =>
    ["agents", "commands"].includes(key) ? normalizeEntries(value) : value
  )
}

const withPlainModel = <Entry>(entry: Entry) =>
  isRecord(entry) && Schema.is(NativeSelection)(entry["model"])
    ? { ...entry, ...lowerSelection(entry["model"]) }
    : entry
