// Loads the folders and documents of one knowledge base, either the account's own or one from the market.

import { createComputed, createMemo, on } from "solid-js"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { KnowledgeFolder } from "#common/cloud/knowledge.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState, overwrite, snapshot } from "#renderer/kit/state.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export type DocumentList<Document> = ReturnType<typeof createDocumentList<Document>>

interface Listing<Document> {
  folders: KnowledgeFolder[]
  documents: Document[]
  total: number
}

interface DocumentListState<Document> {
  /** Empty at the root. */
  folder: string
  /** Counts from 1. */
  page: number
  loading: boolean
  failed: boolean
  /** All folders of the knowledge base. */
  folders: KnowledgeFolder[]
  /** The documents of the current page. Undefined until they are loaded. */
  documents: Document[] | undefined
  pages: number
}

/** The list stays empty while `id` returns undefined. */
export function createDocumentList<Document>(
  id: () => string | undefined,
  list: (id: string, folder: string | undefined, page: number) => Promise<DesktopResult<Listing<Document>>>
) {
  const notLoaded = { documents: undefined, failed: false, loading: false }
  const initialState: DocumentListState<Document> = { folder: "", page: 1, folders: [], pages: 1, ...notLoaded }
  const [state, update] = createState(initialState)
  const set = (change: Partial<DocumentListState<Document>>) => update((draft) => Object.assign(draft, change))
  const freshness = createFreshness()
  const current = createMemo(id)

  /** Reloads. The current content stays visible until the answer arrives. */
  async function load() {
    const isFresh = freshness.supersede()
    const shownID = current()
    if (!shownID) return
    const { folder, page } = state
    set({ loading: true })
    const answer = await list(shownID, folder || undefined, page).catch(logFailure("list a knowledge base"))
    if (!isFresh()) return
    if (!answer?.ok) return set({ loading: false, failed: true })
    const { folders, documents, total } = answer.value
    // The last document of this page has been removed.
    if (documents.length === 0 && page > 1) return openPlace({ page: page - 1 })
    // If there is a second page, the first one is full, so its length is the page size.
    const pages = page === 1 ? Math.max(1, Math.ceil(total / (documents.length || total || 1))) : state.pages
    // Updates the lists in place, so that repeated loads keep the rows and the focus in them.
    update((draft) => {
      Object.assign(draft, { loading: false, failed: false, pages })
      overwrite(draft.folders, folders)
      if (draft.documents) overwrite(draft.documents, documents)
      else draft.documents = documents
    })
  }

  function openPlace(place: Partial<DocumentListState<Document>>) {
    set({ ...notLoaded, ...place })
    void load()
  }

  createComputed(on(current, () => openPlace(snapshot(initialState))))

  const folder = () => state.folders.find((folder) => folder.id === state.folder)
  const openFolder = (folder = "") => openPlace({ folder, page: 1, pages: 1 })

  return {
    state,
    load,
    folder,
    subfolders: () => state.folders.filter(({ parent = "" }) => parent === state.folder),
    openFolder,
    leaveFolder: () => openFolder(folder()?.parent),
    goToPage: (page: number) => openPlace({ page })
  }
}
