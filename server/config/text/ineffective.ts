// Finds settings that have no effect: those with a misspelt name, and denials that a later rule lifts. Nobody would notice
// that what they forbid is allowed. Other unknown names may belong to another program or version.

import { isRecord, recordOf } from "#common/json.ts"
import { ConfigInfo } from "#common/records/config/config.ts"
import { agentToolPermissions, agentTools, findAgentTool } from "#common/tool/agent-tools.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { agentKeys, nativeKeys } from "#server/config/lowering/lower.ts"
import { covers } from "#server/config/permission/limit.ts"

interface Issue {
  readonly path: readonly string[]
  readonly message: string
}

/** Returns an error that names the settings, or nothing. */
export function ineffectiveIn(file: string, settings: unknown): readonly ConfigInvalidError[] {
  const written = recordOf(settings)
  const agents = agentKeys.flatMap((key) =>
    Object.entries(recordOf(written[key])).map(([name, agent]) => ({ agent, path: [key, name] }))
  )
  const issues = [
    ...misspelt([], written, settingNames),
    ...ineffectiveRules(written["permission"], ["permission"]),
    ...agents.flatMap(({ agent, path }) => ineffectiveInAgent(agent, path))
  ]
  return issues.length === 0 ? [] : [new ConfigInvalidError({ path: file, issues })]
}

/** An agent may have any other settings, which are those of its model. */
export const ineffectiveInAgent = (agent: unknown, path: readonly string[] = []): readonly Issue[] => [
  ...misspelt(path, agent, ["permission", "permissions", "tools"]),
  ...ineffectiveRules(recordOf(agent)["permission"], [...path, "permission"])
]

function ineffectiveRules(permission: unknown, path: readonly string[]): readonly Issue[] {
  const rules = Object.entries(recordOf(permission)).flatMap(([name, rule]) =>
    isRecord(rule)
      ? Object.entries(rule).map(([pattern, action]) => ({ permission: name, pattern, action, path: [name, pattern] }))
      : [{ permission: name, pattern: "*", action: rule, path: [name] }]
  )
  const lifted = rules.filter(
    (rule, index) =>
      rule.action === "deny" &&
      !holdsByName(rule.permission) &&
      rules.slice(index + 1).some((later) => later.action !== "deny" && covers(later, rule))
  )
  return [
    ...misspelt(path, permission, permissionNames),
    ...lifted.map((rule) => ({ path: [...path, ...rule.path], message: "A later rule lifts it" }))
  ]
}

/** General rules don't lift one for a single tool that has the permission of others, such as "write". */
const holdsByName = (name: string) => name === "doom_loop" || (findAgentTool(name)?.permission ?? name) !== name

const settingNames = [...Object.keys(ConfigInfo.fields), ...nativeKeys, "permissions"]
const permissionNames = [
  ...new Set([...Object.keys(agentTools), ...agentToolPermissions, "external_directory", "doom_loop", "settings"])
]

function misspelt(path: readonly string[], value: unknown, names: readonly string[]): readonly Issue[] {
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
