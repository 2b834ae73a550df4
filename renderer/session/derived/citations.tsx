import { createMemo, type ParentProps } from "solid-js"
import { Citations } from "#renderer/review/citation/citation-context.ts"
import type { CitationSource } from "#renderer/review/citation/source.ts"
import { asEarlier, citationSources, withoutDuplicates } from "#renderer/session/derived/citation-sources.ts"
import { type FinishedTool, finishedTool } from "#renderer/session/derived/tool-output.ts"
import type { Conversation } from "#renderer/sync/session/data.ts"

type Sources = readonly CitationSource[]

const SEARCH_TOOLS = new Set(["quorvel_search", "quorvel_papers", "quorvel_content"])
const NONE: Sources = []

const rowsByTool = new WeakMap<FinishedTool, Sources>()

export function CitationSourcesProvider(props: ParentProps<Conversation>) {
  const index = createMemo<ReadonlyMap<string, Sources>>((before) => indexByTextPart(props, before), new Map())
  const sourcesOf = (partID: string) => index().get(partID) ?? NONE
  return <Citations.Provider value={sourcesOf}>{props.children}</Citations.Provider>
}

/**
 * Lists the sources that each text part may cite: those found before it. Doesn't read the texts, so deltas don't re-run
 * this.
 */
function indexByTextPart({ messages, parts: partsOf }: Conversation, before: ReadonlyMap<string, Sources>) {
  const [index, turns] = [new Map<string, Sources>(), new Map<string, Sources>()]
  let latest = NONE
  for (const message of messages) {
    if (message.role === "user") continue
    const parts = partsOf[message.id] ?? []
    const searches = parts.filter((part) => part.type === "tool" && SEARCH_TOOLS.has(part.tool))
    const found = searches.flatMap((part) => rowsOf(finishedTool(part)))
    const earlier = turns.get(message.parentID) ?? asEarlier(latest)
    const sources = found.length > 0 ? withoutDuplicates([...earlier, ...found]) : earlier
    turns.set(message.parentID, (latest = sources))
    for (const { id, type } of sources.length > 0 ? parts : []) {
      // Reuses an equal list, so that finished answers aren't rendered again.
      if (type === "text") index.set(id, sameOr(before.get(id), sources))
    }
  }
  return index
}

function rowsOf(tool: FinishedTool | undefined) {
  if (!tool) return NONE
  const rows = rowsByTool.get(tool) ?? citationSources(tool)
  rowsByTool.set(tool, rows)
  return rows
}

const sameOr = (known: Sources | undefined, next: Sources) =>
  known?.length === next.length && known.every((source, index) => source === next[index]) ? known : next
