// Converts settings of the second generation to the format that `Config` reads.

import { Context, Effect, Record, Schema, Struct } from "effect"
import { isRecord, recordOf, withoutAbsent } from "#common/json.ts"
import { isWebAddress } from "#common/network/web-address.ts"
import { AttachmentConfig } from "#common/records/config/file.ts"
import { builtinServerIds, LspServerEntry } from "#common/records/config/server.ts"
import { texts } from "#common/records/config/value.ts"
import { JsonRecord } from "#common/records/json-schema.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { convertServers, foreignServerKeys } from "#server/config/lowering/foreign-server.ts"
import { normalizeMcp } from "#server/config/lowering/mcp.ts"
import { NativeAgent, NativeCommand, NativeSelection } from "#server/config/lowering/native.ts"
import { type LoweringDiagnostic, makeReport, type Report, type SettingPath } from "#server/config/lowering/report.ts"

interface Lowered {
  readonly value: unknown
  readonly diagnostics: readonly LoweringDiagnostic[]
}

/**
 * Omits the permission rules of the second generation instead of refusing them. Only for callers that apply these rules
 * themselves, or that keep the first runtime from working without them.
 */
export const OmitNativeRules = Context.Reference("@kestrune/config/OmitNativeRules", { defaultValue: () => false })

/** Fails only for permission rules: ignoring them would allow what they forbid. */
export const lower = Effect.fnUntraced(function* (
  written: unknown,
  source = "configuration"
): Effect.fn.Return<Lowered, ConfigInvalidError> {
  if (!isRecord(written)) return { value: written, diagnostics: [] }
  const refusedPaths = nativePermissionPaths(written)
  if (refusedPaths.length > 0 && !(yield* OmitNativeRules))
    return yield* Effect.fail(refusedPermissionsError(source, refusedPaths))
  const input = convertServers(refusedPaths.length === 0 ? written : withoutNativeRules(written))
  const report = makeReport()
  for (const key of unsupportedKeys) if (Object.hasOwn(input, key)) report.unsupported([key])
  const value = Object.assign({ ...input }, ...normalizers.map((normalize) => withoutAbsent(normalize(input, report))))
  return { value, diagnostics: report.diagnostics }
})

const unsupportedKeys = ["plugins", "providers", "websearch", "warming"]
/** The top-level keys of the second generation and of other programs that are converted, or reported by `lower`. */
export const nativeKeys: readonly string[] = [
  ...unsupportedKeys,
  ...foreignServerKeys,
  "snapshots",
  "media",
  "attachments",
  "agents",
  "commands"
]

/** The top-level keys that contain agents. */
export const agentKeys = ["agents", "agent", "mode"]

const nativePermissionPaths = (input: JsonRecord): readonly SettingPath[] => [
  ...(Object.hasOwn(input, "permissions") ? [["permissions"]] : []),
  ...agentKeys.flatMap((key) =>
    Object.entries(recordOf(input[key]))
      .filter(([, agent]) => Object.hasOwn(recordOf(agent), "permissions"))
      .map(([name]) => [key, name, "permissions"])
  )
]

const withoutNativeRules = ({ permissions: _, ...input }: JsonRecord): JsonRecord =>
  Record.map(input, (value, key) =>
    agentKeys.includes(key) && isRecord(value)
      ? Record.map(value, (agent) => (isRecord(agent) ? Struct.omit(agent, ["permissions"]) : agent))
      : value
  )

export function refusedPermissionsError(source: string, paths: readonly SettingPath[]) {
  const message = 'V2 permissions are not supported by Kestrune V1. Use V1 "permission" rules.'
  return new ConfigInvalidError({ path: source, issues: paths.map((path) => ({ path, message })) })
}

/** Returns the changed top-level members. */
type Normalizer = (input: JsonRecord, report: Report) => JsonRecord

const normalizeSettings: Normalizer = ({ snapshot, snapshots, attachment, media }, { decodeValue, preferLegacy }) => ({
  snapshot: preferLegacy(snapshot, decodeValue(Schema.Boolean, snapshots, ["snapshots"]), ["snapshots"]),
  attachment: preferLegacy(attachment, decodeValue(AttachmentConfig, media, ["media"]), ["media"])
})

const normalizeModel: Normalizer = ({ model }, report) =>
  Schema.is(NativeSelection)(model) ? { model: withoutVariant(model, ["model"], report) } : {}

const normalizeSkills: Normalizer = ({ skills }, report) => {
  const places = Array.isArray(skills) ? report.decodeValue(texts, skills, ["skills"]) : undefined
  if (places === undefined) return {}
  return { skills: { paths: places.filter((place) => !isWebAddress(place)), urls: places.filter(isWebAddress) } }
}

const normalizeCompaction: Normalizer = ({ compaction }, { decodeValue, preferLegacy }) => {
  if (!isRecord(compaction)) return {}
  const count = (legacy: unknown, native: unknown, path: SettingPath) =>
    preferLegacy(legacy, decodeValue(Schema.Natural, native, path), path)
  const keep = decodeValue(JsonRecord, compaction["keep"], ["compaction", "keep"])
  const { preserve_recent_tokens: recent, reserved, buffer } = compaction
  const counts = {
    preserve_recent_tokens: count(recent, keep?.["tokens"], ["compaction", "keep", "tokens"]),
    reserved: count(reserved, buffer, ["compaction", "buffer"])
  }
  return { compaction: { ...compaction, ...withoutAbsent(counts) } }
}

const normalizeExperimental: Normalizer = (input, { decodeValue, preferLegacy, unsupported }) => {
  const { portable_shell_scanner: scanner, subagent_depth: depth } = recordOf(input["experimental"])
  if (scanner !== undefined) unsupported(["experimental", "portable_shell_scanner"])
  const path = ["experimental", "subagent_depth"]
  return { subagent_depth: preferLegacy(input["subagent_depth"], decodeValue(Schema.Natural, depth, path), path) }
}

const normalizeAgents: Normalizer = ({ agent, agents }, report) => {
  const merged = new Map(Object.entries(recordOf(agent)))
  for (const [name, written] of Object.entries(report.decodeValue(JsonRecord, agents, ["agents"]) ?? {})) {
    const path = ["agents", name]
    if (merged.has(name)) {
      report.preferLegacy(merged.get(name), written, path)
      continue
    }
    const native = report.decodeValue(NativeAgent, written, path)
    if (native?.request?.headers !== undefined) report.unsupported([...path, "request", "headers"])
    if (native !== undefined) merged.set(name, lowerAgent(native))
  }
  return merged.size > 0 && isAbsentOrRecord(agent) ? { agent: Record.fromEntries(merged) } : {}
}

const lowerAgent = (agent: NativeAgent) => ({
  ...Struct.pick(agent, ["description", "mode", "hidden", "color", "steps", "variant"]),
  ...withoutAbsent({ prompt: agent.system, disable: agent.disabled, options: agent.request?.body }),
  ...(agent.model !== undefined && lowerSelection(agent.model))
})

const normalizeCommands: Normalizer = ({ command, commands }, report) => {
  const natives = report.decodeValue(JsonRecord, commands, ["commands"])
  if (natives === undefined || !isAbsentOrRecord(command)) return {}
  const merged = new Map(Object.entries(recordOf(command)))
  for (const [name, written] of Object.entries(natives)) {
    const path = ["commands", name]
    const native = report.decodeValue(NativeCommand, written, path)
    if (native === undefined) continue
    const model = native.model && withoutVariant(native.model, [...path, "model"], report)
    merged.set(name, report.preferLegacy(merged.get(name), { ...native, ...withoutAbsent({ model }) }, path))
  }
  return merged.size > 0 ? { command: Record.fromEntries(merged) } : {}
}

/**
 * In the second generation, a custom language server may omit `extensions`. Here, it would then get every file, so it
 * is skipped.
 */
const normalizeLsp: Normalizer = ({ lsp }, report) => {
  if (!isRecord(lsp)) return {}
  const supportedServers = Record.filter(lsp, (entry, id) => {
    if (builtinServerIds.some((known) => known === id) || !Schema.is(LspServerEntry)(entry)) return true
    if (entry.disabled === true || "extensions" in entry) return true
    report.unsupported(["lsp", id])
    return false
  })
  return { lsp: supportedServers }
}

const normalizers = [
  normalizeSettings,
  normalizeModel,
  normalizeSkills,
  normalizeCompaction,
  normalizeExperimental,
  normalizeAgents,
  normalizeCommands,
  normalizeMcp,
  normalizeLsp
]

export function lowerSelection(selection: NativeSelection): { readonly model: string; readonly variant?: string } {
  const [model = "", variant] =
    typeof selection === "string"
      ? selection.split("#")
      : [`${selection.providerID}/${selection.model}`, selection.variant]
  return { model, ...withoutAbsent({ variant }) }
}

/** Removes the variant of a model, which only agents support. */
function withoutVariant(selection: NativeSelection, path: SettingPath, report: Report) {
  const { model, variant } = lowerSelection(selection)
  if (variant !== undefined) report.unsupported([...path, "variant"])
  return model
}

/** Other values are kept, so that the validation reports them. */
const isAbsentOrRecord = (value: unknown) => value === undefined || isRecord(value)
