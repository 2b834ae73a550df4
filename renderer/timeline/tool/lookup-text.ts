// The texts of calls that read, search or list files.

import { type JsonRecord, textOf } from "#common/json.ts"
import type { ToolPart } from "#common/records/message.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import type { TriggerTitle } from "#renderer/timeline/tool/basic.tsx"
import { metadataOf } from "#renderer/timeline/tool/call.ts"
import { describeCall, formatInputs, projectPath, toolInfo } from "#renderer/timeline/tool/info.ts"

/**
 * Calls of tools without `lookup` fall into none of the three counts. A read, a grep and a glob
 * give read 1, search 2 and list 0.
 */
export function contextToolSummary(parts: readonly ToolPart[]) {
  const count = (kind: string) => parts.filter((part) => toolInfo(part.tool)?.lookup?.kind === kind).length
  return { read: count("read"), search: count("search"), list: count("list") }
}

/**
 * Calls that aren't lookups get no `args`, and their subtitle comes from the fallbacks in
 * `contextToolDetail`.
 */
export const contextToolTrigger = (part: ToolPart, language: Translator, directory = ""): TriggerTitle =>
  toolInfo(part.tool)?.lookup
    ? lookupTitle(language, part.tool, part.state.input, directory)
    : { title: describeCall(language, part.tool, part.state.input).title, subtitle: contextToolDetail(part, language) }

/** The subtitle is the file that is read, or the folder that is searched or listed; "/" is the whole project. */
export function lookupTitle(language: Translator, tool: string, input: JsonRecord, directory: string) {
  const { title, subtitle } = describeCall(language, tool, input)
  // In the directory "/p" a search in "/p/src" shows "src". An empty path and "/p" itself both
  // come back empty from `projectPath`, which is why "/" is put in with `||`.
  return {
    title,
    subtitle: tool === "read" ? subtitle : projectPath(textOf(input["path"]), directory) || "/",
    args: formatInputs(input, toolInfo(tool)?.lookup?.chips ?? [])
  }
}

function contextToolDetail(part: ToolPart, language: Translator) {
  const { state } = part
  const { subtitle } = describeCall(language, part.tool, state.input, metadataOf(part))
  // The first text that isn't empty wins: the tool's own subtitle, then the title of the state,
  // then the description from the input. The `in` check is needed because not every state has a
  // title.
  return subtitle || ("title" in state && state.title) || textOf(state.input["description"])
}
