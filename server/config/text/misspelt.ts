// Finds settings that have no effect because their names are misspelt. Other unknown ones may belong to another program or
// version. For a rule that should forbid something, nobody would notice.

import { isRecord, recordOf } from "#common/json.ts"
import { ConfigInfo } from "#common/records/config/config.ts"
import { agentToolPermissions, agentTools } from "#common/tool/agent-tools.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { agentKeys, nativeKeys } from "#server/config/lowering/lower.ts"

interface Misspelt {
  readonly path: readonly string[]
  readonly message: string
}

/** Returns an error that names the settings, or nothing. */
export function misspeltIn(file: string, settings: unknown): readonly ConfigInvalidError[] {
  const written = recordOf(settings)
  const issues = [
    ...misspelt([], written, settingNames),
    ...agentKeys.flatMap((key) =>
      Object.entries(recordOf(written[key])).flatMap(([name, agent]) => misspeltRules(agent, [key, name]))
    ),
    ...misspelt(["permission"], written["permission"], permissionNames)
  ]
  return issues.length === 0 ? [] : [new ConfigInvalidError({ path: file, issues })]
}

/** An agent may have any other settings, which are those of its model. */
export const misspeltRules = (agent: unknown, path: readonly string[] = []): readonly Misspelt[] => [
  ...misspelt(path, agent, ["permission", "permissions", "tools"]),
  ...misspelt([...path, "permission"], recordOf(agent)["permission"], permissionNames)
]

const settingNames = [...Object.keys(ConfigInfo.fields), ...nativeKeys, "permissions"]
const permissionNames = [
  ...new Set([...Object.keys(agentTools), ...agentToolPermissions, "external_directory", "doom_loop", "settings"])
]

function misspelt(path: readonly string[], value: unknown, names: readonly string[]): readonly Misspelt[] {
  return Object.keys(isRecord(value) ? value : {}).flatMap((key) => {
    const meant = names.includes(key) ? undefined : names.find((name) => isMisspelt(key, name))
    return meant === undefined ? [] : [{ path: [...path, key], message: `It is written "${meant}"` }]
  })
}

/** Whether two names differ in one letter or in the order of two, or only in their style, as "smallModel" does. */
function isMisspelt(written: string, name: string) {
  const [one, other] = [written, name].map((text) => text.toLowerCase().replace(/[_-]/g, "")) as [string, string]
  // A tool of the user may be named "writer".
  if (one.startsWith(other)) return one === other
  const start = [...other].findIndex((letter, index) => letter !== one[index])
  const a = one.slice(start)
  const b = other.slice(start)
  const isSwapped = a[0] === b[1] && a[1] === b[0] && a.slice(2) === b.slice(2)
  // "lint" isn't meant to be "list".
  return isSwapped || (other.length > 4 && (a.slice(1) === b || [a, a.slice(1)].includes(b.slice(1))))
}
