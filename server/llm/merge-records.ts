import { isRecord, type JsonRecord } from "#common/json.ts"

/** Merges records deeply. Later values win, unless they are undefined. Arrays and other values are replaced. */
export function mergeRecords(...records: readonly JsonRecord[]): JsonRecord {
  const merged: Record<string, unknown> = {}
  for (const record of records) {
    for (const [name, value] of Object.entries(record)) {
      if (value === undefined) continue
      const known = merged[name]
      merged[name] = isRecord(known) && isRecord(value) ? mergeRecords(known, value) : value
    }
  }
  return merged
}
