// Finds sources that an answer cites by their code, but that the loaded messages don't contain: those of older messages
// and of subagents.

import { createSignal, onCleanup } from "solid-js"
import { recordOf } from "#common/json.ts"
import type { Part, StoredMessage } from "#common/message.ts"
import type { CitationSource } from "#renderer/review/citation/source.ts"
import { sourcesOfSearch, toEarlierSources, withoutDuplicates } from "#renderer/session/derived/citation-sources.ts"
import { finishedTool } from "#renderer/session/derived/tool-output.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"

/** Reads a conversation from its newest message back. */
export type ReadPages = (sessionID: string) => AsyncIterable<readonly StoredMessage[]>

export function createSourceSearch(readPages: ReadPages) {
  /** By code. A code stands for the same work in all conversations. */
  const [found, setFound] = createSignal<ReadonlyMap<string, CitationSource>>(new Map())
  /** What was looked for, because some codes have no source: they may be keys of the author's own bibliography. */
  const sought = new Set<string>()
  let isDisposed = false
  onCleanup(() => (isDisposed = true))

  async function find(sessionID: string, codes: readonly string[]) {
    const keyOf = (code: string) => `${sessionID} ${code}`
    const missing = new Set(codes.filter((code) => !sought.has(keyOf(code))))
    if (missing.size === 0) return
    for (const code of missing) sought.add(keyOf(code))
    try {
      for await (const sources of sourcesIn(sessionID)) {
        const cited = toEarlierSources(sources).filter(({ cite }) => missing.delete(cite))
        if (cited.length > 0)
          setFound((known) => new Map([...known, ...cited.map((each) => [each.cite, each] as const)]))
        if (missing.size === 0 || isDisposed) return
      }
    } catch (error) {
      // Looked for again after the next change of the conversation.
      for (const code of missing) sought.delete(keyOf(code))
      console.warn("Could not look for the sources that a conversation cites", error)
    }
  }

  async function* sourcesIn(sessionID: string): AsyncGenerator<readonly CitationSource[]> {
    try {
      for await (const messages of readPages(sessionID)) {
        const parts = messages.flatMap((message) => message.parts)
        yield withoutDuplicates(parts.flatMap(sourcesOfSearch))
        for (const child of parts.flatMap(subagentOf)) yield* sourcesIn(child)
      }
    } catch (error) {
      const isDeleted = serverErrorStatus(error) === 404
      if (!isDeleted) throw error
    }
  }

  return { found, find }
}

/** Returns the conversation of the subagent that has worked on a task. */
function subagentOf(part: Part) {
  const task = part.type === "tool" && part.tool === "task" ? finishedTool(part) : undefined
  const id = recordOf(task?.metadata)["sessionId"]
  return typeof id === "string" ? [id] : []
}
