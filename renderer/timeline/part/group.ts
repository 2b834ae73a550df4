// Decides which parts of a turn are visible, and which of them share a row.

import type { Part } from "#common/records/message.ts"
import { sameItems } from "#renderer/kit/same-items.ts"
import { readPartText } from "#renderer/sync/session/data.ts"
import { isArtifactFile } from "#renderer/timeline/artifact/kind.ts"
import { artifactParts, type PartItem } from "#renderer/timeline/artifact/parts.ts"
import { inputPath, isPending } from "#renderer/timeline/tool/call.ts"
import { toolInfo } from "#renderer/timeline/tool/info.ts"
import { toolGroup } from "#renderer/timeline/tool/registry.ts"

export interface PartRef {
  messageID: string
  partID: string
}

export type PartGroup = { key: string; type: "part"; ref: PartRef } | { key: string; type: "context"; refs: PartRef[] }

/**
 * Whether the timeline shows a part. `streams` is the store's `part_text_accum_delta`: each delta re-runs the caller,
 * so call this in a memo of a single part.
 */
export function renderable(part: Part, showReasoning = true, streams?: Readonly<Record<string, string>>) {
  // The question dock shows a question until it is answered.
  if (part.type === "tool") return part.tool !== "question" || !isPending(part.state.status)
  const isProse = part.type === "text" || (part.type === "reasoning" && showReasoning)
  return isProse && !part.ignored && /\S/.test(readPartText(streams, part))
}

const isContextGroupTool = (part: Part) =>
  part.type === "tool" &&
  toolInfo(part.tool)?.lookup !== undefined &&
  !(part.tool === "read" && isArtifactFile(inputPath(part.state.input)))

/** Groups all parts of a turn. Relative paths in tool calls are resolved against `directory`. */
export const groupMessageParts = (items: readonly PartItem[], directory = "") =>
  groupRegisteredTools(groupParts(items, directory), items)

function groupParts(items: readonly PartItem[], directory = "") {
  const groups: PartGroup[] = []
  for (const { key, messageID, part } of artifactParts(items, directory)) {
    const ref = { messageID, partID: part.id }
    const last = groups.at(-1)
    if (!isContextGroupTool(part)) groups.push({ key, type: "part", ref })
    else if (last?.type === "context") last.refs.push(ref)
    else groups.push({ key: `context:${part.id}`, type: "context", refs: [ref] })
  }
  return groups
}

function groupRegisteredTools(groups: readonly PartGroup[], items: readonly PartItem[]) {
  const parts = new Map(items.map(({ part }) => [part.id, part]))
  const merged: PartGroup[] = []
  let previous: ReturnType<typeof toolGroup>
  for (const group of groups) {
    const part = group.type === "part" ? parts.get(group.ref.partID) : undefined
    const match = part?.type === "tool" ? toolGroup(part) : undefined
    const isSameGroup = match?.key === previous?.key && match?.definition === previous?.definition
    const last = merged.at(-1)
    if (!match || group.type !== "part") merged.push(group)
    else if (isSameGroup && last?.type === "context") last.refs.push(group.ref)
    else merged.push({ key: `tools:${match.definition.name}:${group.ref.partID}`, type: "context", refs: [group.ref] })
    previous = match
  }
  return merged
}

export const sameGroup = (a: PartGroup, b: PartGroup) =>
  a === b || (a.key === b.key && a.type === b.type && sameItems(partsOf(a), partsOf(b)))

const partsOf = (group: PartGroup) => (group.type === "part" ? [group.ref] : group.refs).map(({ partID }) => partID)
