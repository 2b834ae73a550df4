// Code mode: the model writes a script that calls several MCP tools in one tool call.

import { Context, type Effect } from "effect"
import type { PermissionRuleset } from "#common/records/permission.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import type { Tool } from "#server/tool/tool.ts"

/** By tool name; false for a tool that the user's request switches off. */
export type ToolSwitches = Readonly<Record<string, boolean>> | undefined

/** Implemented in `codemode/`, which the tools must not import. Undefined while code mode is off. */
export class CodeMode extends Context.Service<
  CodeMode,
  | {
      readonly tool: Tool
      /** Describes the functions that a script may call under these rules. Undefined if there are none. */
      readonly describe: (rules: PermissionRuleset, switches?: ToolSwitches) => Effect.Effect<string | undefined>
    }
  | undefined
>()("@kestrune/CodeMode") {
  static readonly node = LayerNode.unbound(CodeMode)
}
