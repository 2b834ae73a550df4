// Splits a folder's settings into harmless ones, which apply at once, and those that are withheld until the user
// agrees. The input is the parsed text, in either generation of the format.

import { posix, win32 } from "node:path"
import { Predicate, Record } from "effect"
import { isRecord, type JsonRecord, withoutAbsent } from "#common/json.ts"
import type { HeldSetting } from "#common/trust.ts"
import { asPermissions } from "#server/config/agent/config.ts"
import { files, replaceShell } from "#server/config/markdown/template.ts"

type Kind = HeldSetting["kind"]

export interface WithheldSetting extends Omit<HeldSetting, "source"> {
  /** The complete setting. An agreement covers only this value. */
  readonly value: unknown
  /** The provider that would be added or changed. */
  readonly provider?: string
  /** See `FolderSetting`. */
  readonly isOnlyListed?: boolean
}

interface SplitSettings<Settings> {
  readonly kept: Settings
  readonly held: readonly WithheldSetting[]
}

export function withhold<Settings>(settings: Settings): SplitSettings<Settings> {
  if (!isRecord(settings)) return { kept: settings, held: [] }
  const held: WithheldSetting[] = []
  // The parser creates a real prototype for "__proto__". A clone has only own members.
  const kept = splitMembers(structuredClone(settings), settingFilters, (kind, detail, value, provider) => {
    held.push({ kind, detail, value, ...(provider !== undefined && { provider }) })
  })
  return { kept: kept as Settings, held }
}

type Hold = (kind: Kind, detail: string, value: unknown, provider?: string) => void
/** Returns the part of a setting that applies at once, or undefined if there is none. */
type SettingFilter = (value: unknown, hold: Hold) => unknown

const splitMembers = (members: JsonRecord, filters: Readonly<Record<string, SettingFilter>>, hold: Hold): JsonRecord =>
  withoutAbsent(
    Record.map(members, (value, name) => (Object.hasOwn(filters, name) ? filters[name]!(value, hold) : value))
  )

const filterEach =
  (filterEntry: (entry: unknown, name: string, hold: Hold) => unknown): SettingFilter =>
  (entries, hold) =>
    isRecord(entries) ? withoutAbsent(Record.map(entries, (entry, name) => filterEntry(entry, name, hold))) : entries

const withholdUnless =
  (kind: Kind, harmless?: unknown): SettingFilter =>
  (value, hold) =>
    value === harmless ? value : hold(kind, typeof value === "string" ? value : JSON.stringify(value), value)

/** Undo needs snapshots, so disabling them is withheld. */
const snapshots: SettingFilter = (value, hold) =>
  value === true ? value : hold("undo", `snapshot: ${String(value)}`, value)

const plugins: SettingFilter = (list, hold) => {
  for (const item of [list].flat()) {
    // A plugin with options is a pair or an object.
    const name: unknown = isRecord(item) ? item["package"] : [item].flat()[0]
    hold("plugin", String(name), item)
  }
}

/** Disabling an MCP server applies at once. */
const servers: SettingFilter = filterEach((entry, name, hold) => {
  if (isOff(entry)) return entry
  // In the second generation, the servers are under "servers", beside the timeouts.
  if (isRecord(entry) && !isServer(entry)) {
    if (name === "timeout") return entry
    if (name === "servers") return servers(entry, hold)
  }
  return hold("mcp", commandOf(entry) ?? name, [name, entry])
})

/**
 * Language servers and formatters are disabled until a setting names one, even if that setting only disables this one.
 */
const programs =
  (kind: "lsp" | "formatter"): SettingFilter =>
  (value, hold) => {
    if (value === false) return value
    const entries = Object.entries(isRecord(value) ? value : {}).filter(([, entry]) => !isOff(entry))
    if (entries.length === 0) return hold(kind, JSON.stringify(value), value)
    for (const [name, entry] of entries) hold(kind, commandOf(entry) ?? name, [name, entry])
  }

const isOff = (entry: unknown) =>
  isRecord(entry) &&
  (entry["enabled"] === false || entry["disabled"] === true) &&
  Object.keys(entry).every((key) => key === "enabled" || key === "disabled")

const isServer = ({ type, enabled, disabled }: JsonRecord) =>
  typeof type === "string" || typeof (enabled ?? disabled) === "boolean"

function commandOf(entry: unknown) {
  const { command, url } = isRecord(entry) ? entry : {}
  if (Array.isArray(command)) return command.join(" ")
  return typeof url === "string" ? url : undefined
}

const providers = filterEach((entry, name, hold) => {
  const { options, api, npm } = isRecord(entry) ? entry : {}
  const places = [isRecord(options) && options["baseURL"], isRecord(api) ? (api["url"] ?? api["package"]) : api, npm]
  const place = places.find((place) => typeof place === "string")
  hold("provider", place === undefined ? name : `${name} ${place}`, [name, entry], name)
})

/**
 * Removes every "allow". If the other rules forbid everything else, it becomes "ask" instead: a read-only agent could
 * otherwise not even read.
 */
const permissions =
  (place: readonly string[] = [], isException = false): SettingFilter =>
  (rules, hold) => {
    if (rules === "allow") return withholdAllow(place, hold, isException ? "ask" : undefined)
    if (!Array.isArray(rules)) {
      const isInnerException = isException || (isRecord(rules) && isRestriction(rules["*"]))
      return filterEach((rule, name, hold) => permissions([...place, name], isInnerException)(rule, hold))(rules, hold)
    }
    const isLimited = rules.some((rule) => isRecord(rule) && rule["action"] === "*" && isRestriction(rule["effect"]))
    return rules.flatMap((rule: unknown) => {
      if (!isRecord(rule) || rule["effect"] !== "allow") return [rule]
      return withholdAllow([...place, ...placeOf(rule)], hold, isLimited ? [{ ...rule, effect: "ask" }] : [])
    })
  }

const isRestriction = (action: unknown) => action === "ask" || action === "deny"

function withholdAllow<Instead>(place: readonly string[], hold: Hold, replacement: Instead) {
  hold("permission", `${place.join(" ") || "*"}: allow`, place)
  return replacement
}

const placeOf = ({ action, resource }: JsonRecord) => [String(action), String(resource)]

const policies: SettingFilter = (statements, hold) =>
  Array.isArray(statements)
    ? statements.filter((statement: unknown) => {
        const isAllowed = isRecord(statement) && statement["effect"] === "allow"
        return isAllowed ? withholdAllow(placeOf(statement), hold, false) : true
      })
    : statements

/** The older format, which enables and disables tools. */
const toolSwitches = (place: readonly string[] = []) =>
  filterEach((isOn, tool, hold) => (isOn === true ? withholdAllow([...place, tool], hold, undefined) : isOn))

const agents = filterEach((agent, name, hold) =>
  isRecord(agent)
    ? splitMembers(
        withRules(agent),
        { permission: permissions([name]), permissions: permissions([name]), tools: toolSwitches([name]) },
        hold
      )
    : agent
)

/** Converts switches of tools to rules, since only a rule can be "ask". */
function withRules({ tools, ...agent }: JsonRecord): JsonRecord {
  const { permission = {} } = agent
  const isPlain = isRecord(tools) && isRecord(permission) && Object.values(tools).every(Predicate.isBoolean)
  if (!isPlain) return tools === undefined ? agent : { tools, ...agent }
  return { ...agent, permission: { ...asPermissions(tools as Record<string, boolean>), ...permission } }
}

/**
 * The text of a command applies at once, but its shell commands are not run. Files outside of the folder are not
 * included before the user agrees; `Config.isHeldCommand` tells that to the reader.
 */
const commands = filterEach((command, name, hold) => {
  if (!isRecord(command) || typeof command["template"] !== "string") return command
  // The replacement must not contain backticks, since these could form a new command with the text around them.
  const template = replaceShell(command["template"], (line) => {
    hold("command", line, [name, line])
    return `(not run, as the user has not agreed to it: “${line}”)`
  })
  for (const [, path = ""] of files(template)) if (!isInside(path)) hold("file", path, [name, path])
  return { ...command, template }
})

const isAddress = (text: string) => /^[a-z][a-z\d+.-]+:/i.test(text)

/** Whether a path stays inside of its folder. */
const isInside = (path: string) =>
  !posix.isAbsolute(path) && !win32.isAbsolute(path) && !/^(~|\$HOME)|(^|[\\/])\.\.([\\/]|$)/.test(path)

const places: SettingFilter = (list, hold) =>
  Array.isArray(list)
    ? list.filter((place: unknown) => {
        if (typeof place !== "string" || (isInside(place) && !isAddress(place))) return true
        hold(isAddress(place) ? "address" : "file", place, place)
        return false
      })
    : list

const skills: SettingFilter = (value, hold) =>
  isRecord(value) ? splitMembers(value, { paths: places, urls: places }, hold) : places(value, hold)

/** A reference like "data/notes" may be a repository on the web. */
const references = filterEach((reference, name, hold) => {
  const { path, repository } = isRecord(reference) ? reference : { path: reference }
  const place = String(repository ?? path)
  const isPath = repository === undefined && /^([.~/\\]|[a-z]:)/i.test(place)
  return isPath && isInside(place) ? reference : hold(isPath ? "file" : "address", place, [name, reference])
})

const experimental: SettingFilter = (value, hold) => (isRecord(value) ? splitMembers(value, { policies }, hold) : value)

/** The settings that need a check. All others are texts, choices or limits. */
const settingFilters: Readonly<Record<string, SettingFilter>> = {
  plugin: plugins,
  plugins,
  mcp: servers,
  lsp: programs("lsp"),
  formatter: programs("formatter"),
  provider: providers,
  providers,
  // This would replace the user's own list, and enable providers that the user has excluded.
  enabled_providers: (list, hold) => hold("provider", [list].flat().join(", "), ["enabled_providers", list]),
  shell: withholdUnless("shell"),
  snapshot: snapshots,
  snapshots,
  share: withholdUnless("share", "disabled"),
  autoshare: withholdUnless("share", false),
  enterprise: (value, hold) => hold("share", commandOf(value) ?? JSON.stringify(value), value),
  permission: permissions(),
  permissions: permissions(),
  tools: toolSwitches(),
  agent: agents,
  agents,
  mode: agents,
  command: commands,
  commands,
  skills,
  instructions: places,
  reference: references,
  references,
  experimental
}

/** Like `withhold`, for the settings of a file whose placeholders are not filled yet. */
export function withholdText(settings: unknown): SplitSettings<unknown> {
  const { kept, held } = withhold(settings)
  return { kept: withholdPlaceholders(kept).kept, held: [...withholdPlaceholders(settings).held, ...held] }
}

const placeholders = /\{(?:env|file):[^}]+\}/g

/** Removes settings with placeholders. In permission rules, the value could have been a denial, so it becomes "ask". */
function withholdPlaceholders(settings: unknown): SplitSettings<unknown> {
  const held: WithheldSetting[] = []
  const clean = (value: unknown, place: readonly string[]): unknown => {
    if (typeof value === "string") {
      const found = value.match(placeholders)
      for (const detail of found ?? []) {
        held.push({ kind: detail.startsWith("{env:") ? "variable" : "file", detail, value: [place, value] })
      }
      return found === null ? value : place.includes("permission") ? "ask" : undefined
    }
    if (Array.isArray(value)) return value.map((item) => clean(item, place)).filter((item) => item !== undefined)
    if (!isRecord(value)) return value
    const kept = withoutAbsent(Record.map(value, (member, name) => clean(member, [...place, name])))
    // A command without a template is invalid.
    return "template" in value && !("template" in kept) ? undefined : kept
  }
  return { kept: clean(settings, []), held }
}
