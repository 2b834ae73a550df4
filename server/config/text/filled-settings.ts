// Remembers which settings came from placeholders, so that they can be shown with their original text.

import { getLocation } from "jsonc-parser"
import { isRecord } from "#common/json.ts"
import { AgentConfig, type ConfigInfo } from "#common/records/config/config.ts"
import type { ConfigText, FilledString } from "#server/config/text/placeholder.ts"

type Place = readonly (string | number)[]

export interface FilledSetting extends Omit<FilledString, "offset"> {
  readonly place: Place
  /** The file or text that contains it. */
  readonly source: string
}

/** Maps the filled strings of a text to their places in `info`, which was decoded from `data`, the parsed text. */
export function filledSettings({ text, filled }: ConfigText, data: unknown, info: ConfigInfo, source: string) {
  if (filled.length === 0) return []
  const strings = filled.map(({ offset, ...string }) => ({ ...string, place: getLocation(text, offset + 1).path }))
  const literalKeys = new Set(stringsIn(data).map((string) => JSON.stringify([string.place, string.value])))
  for (const { place, value } of strings) literalKeys.delete(JSON.stringify([place, value]))

  return stringsIn(info).flatMap(({ place, value }): readonly FilledSetting[] => {
    if (literalKeys.has(JSON.stringify([place, value]))) return []
    // Decoding may have moved the value, for instance from "mcp.servers.a" to "mcp.a" or to an agent's "options".
    const nearness = (other: Place) => other.filter((step) => place.includes(step)).length - other.length / 100
    const [origin] = strings
      .filter((string) => string.value === value)
      .toSorted((one, other) => nearness(other.place) - nearness(one.place))
    return origin === undefined ? [] : [{ ...origin, place, source }]
  })
}

/** Returns the settings that no later source has overridden. */
export function dropOverridden(config: ConfigInfo, filled: readonly FilledSetting[]) {
  const filledByKey = mapByKey(filled)
  return filledByKey.size === 0
    ? []
    : stringsIn(config).flatMap(({ place, value }) => filledByKey.get(keyOf(place, value)) ?? [])
}

/**
 * Returns the configuration for clients: plain data, with the original placeholders in all settings that can contain
 * secrets.
 */
export const restorePlaceholders = (config: ConfigInfo, filled: readonly FilledSetting[]) =>
  restoreAllPlaceholders(
    config,
    filled.filter(({ place }) => mayHoldSecrets(place))
  )

/** Returns settings as they belong in the file: a client may send back the value of a placeholder, such as in a list. */
export function restoreAllPlaceholders<Settings extends object>(settings: Settings, filled: readonly FilledSetting[]) {
  const filledByKey = mapByKey(filled)
  return mapStrings(settings, [], (value, place) => filledByKey.get(keyOf(place, value))?.written ?? value) as Settings
}

/**
 * Whether a setting can contain secrets, since it is passed to another program or computer. Pages need the values of
 * other settings, such as the model or the shell.
 */
const mayHoldSecrets = ([section, , member = ""]: Place) =>
  section === "agent" || section === "mode"
    ? member === "options" || !Object.hasOwn(AgentConfig.schema.fields, member)
    : ["provider", "mcp", "lsp", "formatter", "plugin", "skills", "reference", "references"].includes(String(section))

const mapByKey = (filled: readonly FilledSetting[]) =>
  new Map(filled.map((setting) => [keyOf(setting.place, setting.value), setting]))

/** Ignores positions in lists, since lists are joined. */
const keyOf = (place: Place, value: string) => JSON.stringify([place.filter((step) => typeof step === "string"), value])

function stringsIn(data: unknown) {
  const found: { readonly place: Place; readonly value: string }[] = []
  mapStrings(data, [], (value, place) => (found.push({ place, value }), value))
  return found
}

/** Drops values that are no plain data: plugins may add functions and objects to the configuration. */
function mapStrings(value: unknown, place: Place, change: (value: string, place: Place) => string): unknown {
  if (typeof value === "string") return change(value, place)
  if (Array.isArray(value)) return value.map((item, index) => mapStrings(item, [...place, index], change))
  if (!isRecord(value)) return value === null || ["number", "boolean"].includes(typeof value) ? value : undefined
  if (![Object.prototype, null].includes(Object.getPrototypeOf(value))) return undefined
  const members = Object.entries(value).map(([name, member]) => [name, mapStrings(member, [...place, name], change)])
  return Object.fromEntries(members.filter(([, member]) => member !== undefined))
}
