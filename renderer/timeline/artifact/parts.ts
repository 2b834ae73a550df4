import { type JsonRecord, recordOf } from "#common/json.ts"
import type { Part, ToolPart } from "#common/records/message.ts"
import { getArtifactKind, isArtifactFile } from "#renderer/timeline/artifact/kind.ts"
import { inputPath, metadataOf } from "#renderer/timeline/tool/call.ts"

export interface PartItem {
  messageID: string
  part: Part
}

/**
 * Merges the calls for one file into one card. It stays at the place of the first call, and shows the last completed
 * one.
 */
export function artifactParts<Item extends PartItem>(items: readonly Item[], directory = "") {
  const result: (Item & { key: string })[] = []
  const slots = new Map<string, { index: number; key: string }>()
  for (const item of items) {
    const key = `part:${item.messageID}:${item.part.id}`
    const identity = artifactIdentity(item.part, directory)
    const slot = identity && slots.get(identity)
    if (!slot) {
      if (identity) slots.set(identity, { index: result.length, key })
      result.push({ ...item, key })
    } else if (replaces(item.part, result[slot.index]?.part)) {
      result[slot.index] = { ...item, key: slot.key }
    }
  }
  return result
}

/**
 * Returns the earlier edits that the card of the edit `shown` has replaced: those since the file was last written as a
 * whole.
 */
export function editsBefore(shown: Part, parts: readonly Part[], directory = "") {
  const identity = shown.type === "tool" && shown.tool === "edit" && artifactIdentity(shown, directory)
  if (!identity) return []
  const calls = parts
    .slice(0, parts.indexOf(shown))
    .filter(isCompleted)
    .filter((call) => artifactIdentity(call, directory) === identity)
  return calls.slice(calls.findLastIndex(({ tool }) => tool === "write") + 1).filter(({ tool }) => tool === "edit")
}

export const isDirectoryRead = (metadata: JsonRecord) => recordOf(metadata["display"])["type"] === "directory"

function artifactIdentity(part: Part, directory: string) {
  if (part.type !== "tool" || !["read", "write", "edit"].includes(part.tool)) return undefined
  const path = inputPath(part.state.input)
  if (part.state.status === "error" || !isArtifactFile(path) || isDirectoryRead(metadataOf(part))) return undefined
  const fullPath = !directory || isAbsolute(path) ? path : `${directory}/${path}`
  const segments: string[] = []
  for (const segment of fullPath.split(/[/\\]/)) {
    if (segment === ".." && segments.length > 0 && segments.at(-1) !== "..") segments.pop()
    else if (segment !== "" && segment !== ".") segments.push(segment)
  }
  return `${isAbsolute(fullPath) ? "absolute" : "relative"}:${segments.join("/")}`
}

/** A card that shows a change is not replaced when the agent merely reads the same document again. */
function replaces(later: Part, shown: Part | undefined) {
  if (!isCompleted(later)) return false
  const showsChange = shown?.type === "tool" && shown.tool !== "read"
  return !(showsChange && later.tool === "read" && getArtifactKind(inputPath(later.state.input)) === "document")
}

const isCompleted = (part: Part): part is ToolPart => part.type === "tool" && part.state.status === "completed"

const isAbsolute = (path: string) => /^([a-z]:)?[/\\]/i.test(path)
