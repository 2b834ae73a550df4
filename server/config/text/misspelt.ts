// Finds settings with a misspelt name. They have no effect, and nobody would notice that what they forbid is allowed. Other
// unknown names may belong to another program or version.

import { isRecord, recordOf } from "#common/json.ts"
import { ConfigInfo } from "#common/records/config/config.ts"
import { agentToolPermissions, agentTools } from "#common/tool/agent-tools.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { agentKeys, nativeKeys } from "#server/config/lowering/lower.ts"

interface Issue {
  readonly path: readonly string[]
  readonly message: string
}

/** Returns an error that names the settings, or nothing. */
export function misspeltIn(file: string, settings: unknown): readonly ConfigInvalidError[] {
  const written = recordOf(settings)
  const agents = agentKeys.flatMap((key) =>
    Object.entries(recordOf(written[key])).map(([name, agent]) => ({ agent, path: [key, name] }))
  )
  const issues = [
    ...misspelt([], written, knownSettings),
    ...misspelt(["permission"], written["permission"], knownPermissions),
    ...agents.flatMap(({ agent, path }) => misspeltInAgent(agent, path))
  ]
  return issues.length === 0 ? [] : [new ConfigInvalidError({ path: file, issues })]
}

/** An agent may have any other settings, which are those of its model. */
export const misspeltInAgent = (agent: unknown, path: readonly string[] = []): readonly Issue[] => [
  ...misspelt(path, agent, ["permission", "permissions", "tools"]),
  ...misspelt([...path, "permission"], recordOf(agent)["permission"], knownPermissions)
]

const knownSettings = [...Object.keys(ConfigInfo.fields), ...nativeKeys, "permissions"]
const knownPermissions = [
  ...new Set([...Object.keys(agentTools), ...agentToolPermissions, "external_directory", "doom_loop", "settings"])
]

function misspelt(path: readonly string[], value: unknown, names: readonly string[]): readonly Issue[] {
  return Object.entries(isRecord(value) ? value : {}).flatMap(([key, entry]) => {
    // A denial for "Write" holds.
    const isKnown = names.includes(key) || (entry === "deny" && names.includes(key.toLowerCase()))
    const meant = isKnown ? undefined : names.find((name) => isMisspelt(key, name))
    return meant === undefined ? [] : [{ path: [...path, key], message: `It is written "${meant}"` }]
  })
}

/**
 * Whether two names differ in the order of two letters, or only in their style, as "smallModel" does. Long ones may also
 * differ in one letter: a tool of the user may be named "writer", "lint" or "spell", which aren't "write", "list" or "shell".
 */
function isMisspelt(written: string, name: string) {
  const [one, other] = [written, name].map((text) => text.toLowerCase().replace(/[_-]/g, "")) as [string, string]
  if (one === other) return true
  const start = [...other].findIndex((letter, index) => letter !== one[index])
  if (start < 0) return false
  const a = one.slice(start)
  const b = other.slice(start)
  const isSwapped = a[0] === b[1] && a[1] === b[0] && a.slice(2) === b.slice(2)
  return isSwapped || (other.length > 6 && (a.slice(1) === b || [a, a.slice(1)].includes(b.slice(1))))
}
