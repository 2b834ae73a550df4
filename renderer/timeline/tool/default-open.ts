/*
 * Decides from the settings whether a tool's card starts open; undefined leaves that to the card.
 */
import { listOf } from "#common/json.ts"
import type { Part, ToolPart } from "#common/message.ts"
import { canonicalTool, countOf, metadataOf, recordOf } from "#renderer/timeline/tool/call.ts"

/** By the user's two settings; nothing where the card decides itself. */
export function partDefaultOpen(part: Part, shell = false, edit = false) {
  if (part.type !== "tool") return undefined
  const tool = canonicalTool(part.tool)
  if (tool === "shell") return shell
  return ["edit", "write", "patch"].includes(tool) ? edit && !deletionOnly(part) : undefined
}

/**
 * The list of files goes first; its length is tested because every() is true for an empty list.
 * Otherwise the diff decides: 0 additions and 3 deletions count, but missing additions don't.
 */
function deletionOnly(part: ToolPart) {
  const metadata = metadataOf(part)
  const files = listOf(metadata["files"])
  if (files.length > 0) return files.every((file) => recordOf(file)["type"] === "delete")
  const diff = recordOf(metadata["filediff"])
  return diff["additions"] === 0 && countOf(diff["deletions"]) > 0
}
