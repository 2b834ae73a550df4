// Rules decide whether a tool call passes, is refused, or has to wait for the user. The last rule that matches holds.

import { isAbsolute, resolve, sep } from "node:path"
import { findAgentTool } from "#common/agent-tools.ts"
import type { PermissionConfig } from "#common/config/config.ts"
import type { PermissionRule, PermissionRuleset } from "#common/permission.ts"
import { Wildcard } from "#server/config/permission/wildcard.ts"
import { contains } from "#server/runtime/file/path.ts"
import { fromHome, Path } from "#server/runtime/global.ts"

export const fromConfig = (permission: PermissionConfig): PermissionRuleset =>
  Object.entries(permission).flatMap(([name, rule]) =>
    typeof rule === "string"
      ? [{ permission: name, pattern: "*", action: rule }]
      : Object.entries(rule).map(([pattern, action]) => ({ permission: name, pattern: expand(pattern), action }))
  )

/** Replaces a leading "~", "~/" or "$HOME" by the home directory. */
export function expand(pattern: string) {
  return pattern.startsWith("$HOME") ? Path.home + pattern.slice("$HOME".length) : fromHome(pattern)
}

export const evaluate = (
  permission: string,
  pattern: string,
  ...rulesets: readonly PermissionRuleset[]
): PermissionRule =>
  rulesets
    .flat()
    .findLast((rule) => Wildcard.match(permission, rule.permission) && Wildcard.match(pattern, rule.pattern)) ?? {
    permission,
    pattern: "*",
    action: "ask"
  }

/**
 * The rule for a file that has this name in the folder `root`. A rule may also know it by its absolute path, unless the
 * rule only happens to match the folder: "*draft*" doesn't speak of every file of a project that lies in "drafts".
 */
export function evaluateFile(permission: string, name: string, root: string, ruleset: PermissionRuleset) {
  const path = resolve(root, name)
  const speaksOfFile = ({ pattern }: PermissionRule) =>
    Wildcard.match(name, pattern) ||
    (Wildcard.match(path, pattern) && (isAbsolute(pattern) || !Wildcard.match(root + sep, pattern)))
  return about(permission, ruleset).findLast(speaksOfFile) ?? evaluate(permission, name)
}

interface Call {
  readonly permission: string
  readonly patterns: readonly string[]
  /** The patterns name files in this folder. */
  readonly root?: string | undefined
  /** What the user can allow for good with her answer. */
  readonly always?: readonly string[] | undefined
}

/**
 * The rule for each pattern of a call. The rules come first: an approval speaks for what was asked about, and lifts no
 * prohibition.
 */
export const judge = (call: Call, ruleset: PermissionRuleset, approved: PermissionRuleset) =>
  call.patterns.map((pattern) => {
    const { permission, root } = call
    const rule =
      root === undefined ? evaluate(permission, pattern, ruleset) : evaluateFile(permission, pattern, root, ruleset)
    return rule.action === "ask" ? (approval(call, pattern, approved) ?? rule) : rule
  })

/** Whether approvals alone let a call pass that was asked about. */
export const isApproved = (approved: PermissionRuleset, call: Call) =>
  call.patterns.every((pattern) => approval(call, pattern, approved) !== undefined)

/** An approval for everything doesn't speak of what can only be allowed by its name, such as a site in the own network. */
function approval({ permission, always = ["*"] }: Call, pattern: string, approved: PermissionRuleset) {
  const isNamed = always.length > 0 && !always.includes("*")
  const rule = evaluate(permission, pattern, isNamed ? approved.filter((one) => one.pattern !== "*") : approved)
  return rule.action === "allow" ? rule : undefined
}

/** Lets the tools that only read into a skill's folder; "external_directory" would let in edits and commands too. */
export const skillFolderRule = (folder: string): PermissionRule => ({
  permission: "skill_folder",
  pattern: folder,
  action: "allow"
})

/** Whether a real path lies in such a folder. */
export const isInSkillFolder = (path: string, ruleset: PermissionRuleset) =>
  ruleset.some(
    ({ permission, pattern, action }) => permission === "skill_folder" && action === "allow" && contains(pattern, path)
  )

export const merge = (...rulesets: readonly PermissionRuleset[]): PermissionRuleset => rulesets.flat()

/** The rules that speak of a permission at all. */
export const about = (permission: string, ruleset: PermissionRuleset) =>
  ruleset.filter((rule) => Wildcard.match(permission, rule.permission))

/** The tools that a ruleset switches off as a whole. */
export const disabled = (tools: readonly string[], ruleset: PermissionRuleset): ReadonlySet<string> =>
  new Set(
    tools.filter((tool) => {
      const rule = ruleset.findLast(({ permission }) => Wildcard.match(permissionOf(tool), permission))
      return rule?.pattern === "*" && rule.action === "deny"
    })
  )

const permissionOf = (tool: string) => findAgentTool(tool)?.permission ?? tool
