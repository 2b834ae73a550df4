// Converts the matches of a regular expression to values.

import { isBlockedMember } from "#server/codemode/diagnostic.ts"
import { newObject, type Value } from "#server/codemode/interpreter/value.ts"

/** Returns an array with the match and its captures. It has `index` and `groups` as in JavaScript. */
export const matchToValue = (match: RegExpExecArray): Value[] =>
  Object.assign(Array.from(match), {
    index: match.index,
    ...(match.groups && { groups: groupsToValue(match.groups) })
  })

export function groupsToValue(groups: Record<string, string | undefined>) {
  const value = newObject()
  for (const [name, capture] of Object.entries(groups)) if (!isBlockedMember(name)) value[name] = capture
  return value
}
