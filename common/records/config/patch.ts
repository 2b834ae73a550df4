// A change of the configuration, at any depth. A value sets a member, null removes it.

import { Result, Schema } from "effect"
import { isRecord } from "#common/json.ts"
import { ConfigInfo } from "#common/records/config/config.ts"
import { JsonRecord } from "#common/records/json-schema.ts"

const decodeConfig = Schema.decodeUnknownResult(ConfigInfo)

export const ConfigPatch = JsonRecord.annotate({ identifier: "ConfigPatch" }).check(
  Schema.makeFilter(
    (patch) =>
      Result.match(decodeConfig(splitPatch(patch).set), { onSuccess: () => true, onFailure: ({ issue }) => issue }),
    { expected: "members of the configuration" }
  )
)
export type ConfigPatch = typeof ConfigPatch.Type

/** Separates the members that a patch sets from the paths of those that it removes. */
export function splitPatch(patch: JsonRecord, path: readonly string[] = []) {
  const set: (readonly [string, unknown])[] = []
  const removed: (readonly string[])[] = []
  for (const [key, value] of Object.entries(patch)) {
    if (value === null) removed.push([...path, key])
    else if (!isRecord(value)) set.push([key, value])
    else {
      const inner = splitPatch(value, [...path, key])
      removed.push(...inner.removed)
      // An object is not created if the patch only removes members from it.
      if (inner.removed.length === 0 || Object.keys(inner.set).length > 0) set.push([key, inner.set])
    }
  }
  return { set: Object.fromEntries(set), removed }
}
