// Registers the cards of the product tools. This module is loaded when a session first contains such a call.

import { registerToolGroup, ToolRendererRegistry } from "#renderer/timeline/tool/registry.ts"
import { QuorvelTool } from "#renderer/workbench/tool/card/card.tsx"
import { LatexToolGroup } from "#renderer/workbench/tool/card/group.tsx"
import { documentToolGroup } from "#renderer/workbench/tool/card/grouping.ts"
import { describeQuorvelTool } from "#renderer/workbench/tool/title/describe.ts"
import { TOOL_LABELS } from "#renderer/workbench/tool/title/tools.ts"

export function registerQuorvelSessionTools() {
  registerToolGroup({ name: "documents", key: (part) => documentToolGroup(part)?.key, render: LatexToolGroup })
  for (const name of Object.keys(TOOL_LABELS))
    ToolRendererRegistry.register({
      name,
      render: QuorvelTool,
      label: (input, { intl }) => describeQuorvelTool(name, input, intl())?.title
    })
}
