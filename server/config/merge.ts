import { type ConfigInfo } from "#common/config/config.ts"
import { isRecord, type JsonRecord } from "#common/json.ts"

/** Lays one configuration over another: objects member by member, the rest as a whole. Instructions add up. */
export const merge = (below: ConfigInfo, above: ConfigInfo): ConfigInfo => {
  const instructions = [...new Set([...(below.instructions ?? []), ...(above.instructions ?? [])])]
  return { ...mergeRecords(below, above, false), ...(instructions.length > 0 && { instructions }) }
}

/** Of permission rules the last that fits decides, so those from above move behind those from below. */
const mergeRecords = (below: JsonRecord, above: JsonRecord, areRules: boolean): JsonRecord => {
  const merged = new Map(Object.entries(below))
  for (const [key, value] of Object.entries(above)) {
    const known = merged.get(key)
    if (areRules) merged.delete(key)
    const both = isRecord(known) && isRecord(value)
    merged.set(key, both ? mergeRecords(known, value, areRules || key === "permission") : value)
  }
  return Object.fromEntries(merged)
}
