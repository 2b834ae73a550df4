// Finds sources that an answer cites by their code, but that the loaded messages don't contain: those of older messages
// and of subagents.

import { createSignal, onCleanup } from "solid-js"
import { recordOf } from "#common/json.ts"
import type { Part, StoredMessage } from "#common/records/message.ts"
import type { CitationSource } from "#renderer/content/citation/source.ts"
import { sourcesOfSearch, toEarlierSources, withoutDuplicates } from "#renderer/session/derived/citation-sources.ts"
import { finishedTool } from "#renderer/session/derived/tool-output.ts"
import { serverErrorStatus } from "#renderer/sync/server/error.ts"

/** Reads a conversation from its newest message back. */
export type ReadPages = (sessionID: string) => AsyncIterable<readonly StoredMessage[]>

export function createSourceSearch(readPages: ReadPages) {
  /** By code. A code stands for the same work in all conversations. */
  const [foundSources, setFoundSources] = createSignal<ReadonlyMap<string, CitationSource>>(new Map())
  /** What was looked for, because some codes have no source: they may be keys of the author's own bibliography. */
  const searchedKeys = new Set<string>()
  let isDisposed = false
  onCleanup(() => (isDisposed = true))

  async function findSources(sessionID: string, codes: readonly string[]) {
    const keyOf = (code: string) => `${sessionID} ${code}`
    const missingCodes = new Set(codes.filter((code) => !searchedKeys.has(keyOf(code))))
    if (missingCodes.size === 0) return
    for (const code of missingCodes) searchedKeys.add(keyOf(code))
    try {
      for await (const sources of readSources(sessionID)) {
        const citedSources = toEarlierSources(sources).filter(({ cite }) => missingCodes.delete(cite))
        if (citedSources.length > 0)
          setFoundSources((known) => new Map([...known, ...citedSources.map((each) => [each.cite, each] as const)]))
        if (missingCodes.size === 0 || isDisposed) return
      }
    } catch (error) {
      // Looked for again after the next change of the conversation.
      for (const code of missingCodes) searchedKeys.delete(keyOf(code))
      console.warn("Could not look for the sources that a conversation cites", error)
    }
  }

  async function* readSources(sessionID: string): AsyncGenerator<readonly CitationSource[]> {
    try {
      for await (const messages of readPages(sessionID)) {
        const parts = messages.flatMap((message) => message.parts)
        yield withoutDuplicates(parts.flatMap(sourcesOfSearch))
        for (const child of parts.flatMap(subagentOf)) yield* readSources(child)
      }
    } catch (error) {
      const isDeleted = serverErrorStatus(error) === 404
      if (!isDeleted) throw error
    }
  }

  return { foundSources, findSources }
}

/** Returns the conversation of the subagent that has worked on a task. */
function subagentOf(part: Part) {
  const task = part.type === "tool" && part.tool === "task" ? finishedTool(part) : undefined
  const id = recordOf(task?.metadata)["sessionId"]
  return typeof id === "string" ? [id] : []
}
