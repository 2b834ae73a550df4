// Which of the account's knowledge bases is being browsed.

import { createComputed, createMemo, createSignal, on, untrack } from "solid-js"
import type { KnowledgeBridge } from "../bridge.ts"
import type { KnowledgeScope } from "../scope/scope.ts"
import { createShelf } from "./shelf.ts"

export type KnowledgeBrowser = ReturnType<typeof createKnowledgeBrowser>

/** In place of a knowledge base: the uploaded files, which belong to none. */
export const FILES = "files"

export function createKnowledgeBrowser(bridge: Pick<KnowledgeBridge, "browse">, scope: KnowledgeScope) {
  const [library, select] = createSignal("")
  const collections = () => scope.state.library?.knowledge ?? []
  const selected = createMemo(() => collections().find(({ id }) => id === library()))
  // The others can only be searched.
  const listed = createMemo(() => (selected()?.kind === "mine" ? selected()?.id : undefined))

  createComputed(
    on(collections, (known) => {
      if (untrack(library) === FILES || untrack(selected)) return
      select(known.find(({ kind }) => kind === "mine")?.id ?? (known.length > 0 ? FILES : ""))
    })
  )

  return { library, select, collections, selected, listed, shelf: createShelf(listed, bridge.browse) }
}
