// Applies the agent's permission rules to files. Check them before a file is read, or the tool's answer may reveal its
// content.

import { Effect } from "effect"
import { disclosureBy, isDenied } from "#server/tool/file/rules.ts"
import type { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import type { ToolContextV2 } from "#server/tool/v2/tool.ts"

export function fileRules(context: ToolContextV2, permission: PermissionV2["Service"], directory: string) {
  const project = { directory, worktree: directory }
  return Effect.map(permission.rules(context), (rules) => ({
    /** Returns two predicates for paths below a folder: whether the agent may see the content, and the name. */
    disclosureIn: (folder: string) => disclosureBy(rules, project, folder),
    isDenied: (action: "read" | "edit", path: string) => isDenied(rules, project, action, path)
  }))
}
