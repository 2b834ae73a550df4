// Summarises a conversation with simulated scholars. Its words are shown on its own page.

import { recordOf } from "#common/json.ts"
import type { ToolSummary } from "#renderer/platform/event/tool.ts"
import { textsOf } from "#renderer/workbench/tool/call.ts"
import { summarizeGeneric } from "#renderer/workbench/tool/summary/generic.ts"

export function summarizeTalk(output: unknown, locale: string): ToolSummary {
  const { status, truncated, notices } = recordOf(output)
  return { ...summarizeGeneric({ status, truncated }, locale), items: textsOf(notices) }
}
