// Holds which of the account's knowledge bases is being browsed.

import { createComputed, createEffect, createMemo, createSignal, on, onCleanup, untrack } from "solid-js"
import { onWindowReturn } from "#renderer/kit/window-return.ts"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { createDocumentList } from "#renderer/knowledge/browse/document-list.ts"
import type { KnowledgeScope } from "#renderer/knowledge/scope/scope.ts"

export type KnowledgeBrowser = ReturnType<typeof createKnowledgeBrowser>

/** Selects the uploaded files, which belong to no knowledge base. */
export const FILES = "files"

/** The interval for reloading while documents are still being indexed. */
const POLL_MS = 3000

export function createKnowledgeBrowser(bridge: Pick<KnowledgeBridge, "browse">, scope: KnowledgeScope) {
  const [library, select] = createSignal("")
  const collections = () => scope.state.library?.knowledge ?? []
  const selected = createMemo(() => collections().find(({ id }) => id === library()))
  // Public knowledge bases can be searched, but not listed.
  const listedID = createMemo(() => (selected()?.kind === "mine" ? selected()?.id : undefined))

  createComputed(
    on(collections, (known) => {
      if (untrack(library) === FILES || untrack(selected)) return
      select(known.find(({ kind }) => kind === "mine")?.id ?? (known.length > 0 ? FILES : ""))
    })
  )

  const documentList = createDocumentList(listedID, bridge.browse)
  onWindowReturn(documentList.load)
  createEffect(() => {
    if (documentList.state.loading || !documentList.state.documents?.some(({ state }) => state === "waiting")) return
    const timer = setTimeout(() => void documentList.load(), POLL_MS)
    onCleanup(() => clearTimeout(timer))
  })

  return { library, select, collections, selected, listedID, documentList }
}
