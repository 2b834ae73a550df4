// What a call that only looks around says of itself.

import type { JsonRecord } from "#common/json.ts"
import type { ToolPart } from "#common/message.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import type { TriggerTitle } from "#renderer/timeline/tool/basic.tsx"
import { metadataOf, textOf } from "#renderer/timeline/tool/call.ts"
import { chips, getToolInfo, projectPath } from "#renderer/timeline/tool/info.ts"

/**
 * For each lookup tool, the group it is counted in and the input fields shown as chips. A tool
 * that isn't listed here is in no count and gets its title by the general route.
 */
const lookups = new Map([
  ["read", { counts: "read", chips: ["offset", "limit"] }],
  ["list", { counts: "list", chips: [] }],
  ["glob", { counts: "search", chips: ["pattern"] }],
  ["grep", { counts: "search", chips: ["pattern", "include"] }]
])

/**
 * Counts calls by group and not by tool: two greps, a glob and a read give read 1, search 3 and
 * list 0.
 */
export function contextToolSummary(parts: readonly ToolPart[]) {
  const count = (kind: string) => parts.filter((part) => lookups.get(part.tool)?.counts === kind).length
  return { read: count("read"), search: count("search"), list: count("list") }
}

export const contextToolTrigger = (part: ToolPart, i18n: Translator, directory = ""): TriggerTitle =>
  lookups.has(part.tool)
    ? lookupTitle(i18n, part.tool, part.state.input, directory)
    : { title: getToolInfo(i18n, part.tool, part.state.input).title, subtitle: contextToolDetail(part, i18n) }

/** A read names its file; a search or a listing the place where it looks, "/" being the whole project. */
export function lookupTitle(i18n: Translator, tool: string, input: JsonRecord, directory: string) {
  // A tool outside the map gets no chips, and an empty place becomes "/".
  const { title, subtitle } = getToolInfo(i18n, tool, input)
  return {
    title,
    subtitle: tool === "read" ? subtitle : projectPath(textOf(input["path"]), directory) || "/",
    args: chips(input, lookups.get(tool)?.chips ?? [])
  }
}

/**
 * The first text that isn't empty wins: the subtitle from the tool's info, then the error of a
 * failed call or the title of another, then the description in the input. A pending call has
 * neither error nor title, so it goes straight to the description.
 */
function contextToolDetail(part: ToolPart, i18n: Translator) {
  const { state } = part
  const said = state.status === "error" ? state.error : state.status === "pending" ? undefined : state.title
  const { subtitle } = getToolInfo(i18n, part.tool, state.input, metadataOf(part))
  return subtitle || said || textOf(state.input["description"])
}
