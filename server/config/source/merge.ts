import { isRecord, type JsonRecord, withoutAbsent } from "#common/json.ts"
import type { ConfigInfo } from "#common/records/config/config.ts"

/** Merges two configurations: objects by member, other values are replaced. Some lists are joined. */
export function mergeConfigs(below: ConfigInfo, above: ConfigInfo): ConfigInfo {
  const merged: ConfigInfo = mergeRecords(below, above, false)
  const skills =
    merged.skills &&
    withoutAbsent({
      paths: joinLists(below.skills?.paths, above.skills?.paths),
      urls: joinLists(below.skills?.urls, above.skills?.urls)
    })
  const lists = {
    instructions: joinLists(below.instructions, above.instructions),
    disabled_providers: joinLists(below.disabled_providers, above.disabled_providers)
  }
  return { ...merged, ...withoutAbsent({ ...lists, skills }) }
}

const joinLists = (below?: readonly string[], above?: readonly string[]) =>
  (below ?? above) && [...new Set([...(below ?? []), ...(above ?? [])])]

/** The last matching permission rule applies, so rules from `above` are moved behind those from `below`. */
function mergeRecords(below: JsonRecord, above: JsonRecord, areRules: boolean): JsonRecord {
  const merged = new Map(Object.entries(below))
  for (const [key, value] of Object.entries(above)) {
    const written = merged.get(key)
    // A single action stands for the pattern "*", and still applies where the patterns from `above` don't match.
    const known = areRules && typeof written === "string" ? { "*": written } : written
    if (areRules) merged.delete(key)
    const areRecords = isRecord(known) && isRecord(value)
    merged.set(key, areRecords ? mergeRecords(known, value, areRules || key === "permission") : value)
  }
  return Object.fromEntries(merged)
}
