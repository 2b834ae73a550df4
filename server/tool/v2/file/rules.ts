// What the rules of a call's agent say of files. They are judged before a file is looked at: else the answers of tools
// would spell it out.

import { Effect } from "effect"
import { disclosureBy, isDenied } from "#server/tool/file/rules.ts"
import type { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import type { ToolContextV2 } from "#server/tool/v2/tool.ts"

export function fileRules(context: ToolContextV2, permission: PermissionV2["Service"], directory: string) {
  const project = { directory, worktree: directory }
  return Effect.map(permission.rules(context), (rules) => ({
    /** Tells of the paths below a folder what the agent may learn of them. */
    disclosureIn: (folder: string) => disclosureBy(rules, project, folder),
    isDenied: (action: "read" | "edit", path: string) => isDenied(rules, project, action, path)
  }))
}
