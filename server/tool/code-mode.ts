// Several calls of outside tools in one: the model writes a script that makes them.

import { Context, type Effect } from "effect"
import type { PermissionRuleset } from "#common/permission.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import type { Tool } from "#server/tool/tool.ts"

/** False for the tools that the user's request switches off. */
export type ToolSwitches = Readonly<Record<string, boolean>> | undefined

/** The interpreter stands above the tools, and calls them. Nothing while the feature is switched off. */
export class CodeMode extends Context.Service<
  CodeMode,
  | {
      readonly tool: Tool
      /** What a script could call under these rules; nothing where that is no tool at all. */
      readonly describe: (rules: PermissionRuleset, switches?: ToolSwitches) => Effect.Effect<string | undefined>
    }
  | undefined
>()("@kestrune/CodeMode") {
  static readonly node = LayerNode.unbound(CodeMode)
}
