// A change of the configuration: members to set at any depth, and null for each one to remove.

import { Result, Schema } from "effect"
import { ConfigInfo } from "#common/config/config.ts"
import { JsonRecord } from "#common/json-schema.ts"
import { isRecord } from "#common/json.ts"

const decode = Schema.decodeUnknownResult(ConfigInfo)

export const ConfigPatch = JsonRecord.annotate({ identifier: "ConfigPatch" }).check(
  Schema.makeFilter(
    (patch) => Result.match(decode(splitPatch(patch).set), { onSuccess: () => true, onFailure: ({ issue }) => issue }),
    { expected: "members of the configuration" }
  )
)
export type ConfigPatch = typeof ConfigPatch.Type

/** The members that a patch sets, and the places of those that it removes by giving null. */
export function splitPatch(patch: JsonRecord, path: readonly string[] = []) {
  const set: (readonly [string, unknown])[] = []
  const removed: (readonly string[])[] = []
  for (const [key, value] of Object.entries(patch)) {
    if (value === null) removed.push([...path, key])
    else if (!isRecord(value)) set.push([key, value])
    else {
      const inner = splitPatch(value, [...path, key])
      removed.push(...inner.removed)
      // An object that only removes has no reason to be created.
      if (inner.removed.length === 0 || Object.keys(inner.set).length > 0) set.push([key, inner.set])
    }
  }
  return { set: Object.fromEntries(set), removed }
}
