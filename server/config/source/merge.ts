import type { ConfigInfo } from "#common/config/config.ts"
import { isRecord, type JsonRecord, withoutAbsent } from "#common/json.ts"

/** Lays one configuration over another: objects member by member, the rest as a whole. Lists of sources add up. */
export function merge(below: ConfigInfo, above: ConfigInfo): ConfigInfo {
  const merged: ConfigInfo = mergeRecords(below, above, false)
  const skills =
    merged.skills &&
    withoutAbsent({
      paths: joined(below.skills?.paths, above.skills?.paths),
      urls: joined(below.skills?.urls, above.skills?.urls)
    })
  const lists = {
    instructions: joined(below.instructions, above.instructions),
    disabled_providers: joined(below.disabled_providers, above.disabled_providers)
  }
  return { ...merged, ...withoutAbsent({ ...lists, skills }) }
}

const joined = (below?: readonly string[], above?: readonly string[]) =>
  (below ?? above) && [...new Set([...(below ?? []), ...(above ?? [])])]

/** Of permission rules the last that fits decides, so those from above move behind those from below. */
function mergeRecords(below: JsonRecord, above: JsonRecord, areRules: boolean): JsonRecord {
  const merged = new Map(Object.entries(below))
  for (const [key, value] of Object.entries(above)) {
    const written = merged.get(key)
    // One action is short for the pattern "*", and still holds where the patterns from above don't fit.
    const known = areRules && typeof written === "string" ? { "*": written } : written
    if (areRules) merged.delete(key)
    const both = isRecord(known) && isRecord(value)
    merged.set(key, both ? mergeRecords(known, value, areRules || key === "permission") : value)
  }
  return Object.fromEntries(merged)
}
