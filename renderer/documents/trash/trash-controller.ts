// State of the trash dialog: everything of the account that is in the trash, as one list.

import { createComputed, createMemo, on } from "solid-js"
import { answerOf } from "#renderer/documents/bridge.ts"
import type { DocumentsController } from "#renderer/documents/documents-controller.ts"
import { timeMs } from "#renderer/documents/time.ts"
import { refusalText, type TrashAction } from "#renderer/documents/trash/projects.ts"
import { findTrashedDocuments, type TrashItem, trashKey } from "#renderer/documents/trash/trash-items.ts"
import { containsQuery, type DocumentFilter, type DocumentType } from "#renderer/documents/types.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState, snapshot } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export type DocumentsTrash = ReturnType<typeof createDocumentsTrash>

const INITIAL = {
  open: false,
  query: "",
  filter: "all" as DocumentFilter,
  loading: false,
  busy: false,
  error: "",
  actionError: "",
  notice: "",
  /** The item that the confirmation is about. It stays set while the confirmation closes. */
  purge: null as TrashItem | null,
  confirming: false,
  documents: [] as TrashItem[],
  formats: {} as Record<string, DocumentType[]>
}

export function createDocumentsTrash({ bridge, trashes, writing, active, refresh }: DocumentsController) {
  const { t } = useLanguage()
  const [state, update] = createState(INITIAL)
  const set = (change: Partial<typeof INITIAL>) => update((draft) => Object.assign(draft, change))
  const freshness = createFreshness()
  const nameOf = (item: TrashItem) => item.name || t("quorvel.documents.untitled")

  // Merges both project lists and the single documents, newest deletion first; an item without a
  // valid time counts as 0 and goes last. Until the formats of a writing project arrive they are
  // an empty list, so the project shows under the filter "all" but under no specific type.
  const items = createMemo(() =>
    [
      ...trashes.word
        .projects()
        .map((row): TrashItem => ({ ...row, source: "word", formats: state.formats[row.id] ?? [] })),
      ...trashes.latex.projects().map((row): TrashItem => ({ ...row, source: "latex", formats: ["latex"] })),
      ...state.documents
    ]
      .filter((item) => state.filter === "all" || item.formats.includes(state.filter))
      .filter((item) => containsQuery(nameOf(item), state.query))
      .sort((a, b) => timeMs(b.deleted_at) - timeMs(a.deleted_at))
  )

  function close() {
    // A load or action that is still running then finds itself outdated and no longer writes its
    // outcome into the state.
    freshness.invalidate()
    set({ open: false, confirming: false })
  }
  // Closes the dialog whenever active changes, in either direction. Deferring skips the first run,
  // which would otherwise call close during creation.
  createComputed(on(active, close, { defer: true }))

  function open() {
    // Resets the search, filter and messages of the previous opening. It also clears busy, which
    // an action that was overtaken by close leaves set.
    set({ ...snapshot(INITIAL), open: true })
    void load()
  }

  async function load() {
    // A load during an action would make that action outdated, so it would return before clearing
    // busy. This is why act clears busy before it calls load.
    if (state.busy) return
    const isFresh = freshness.supersede()
    set({ loading: true, error: "", documents: [], formats: {} })
    // Not awaited yet, so that the search for documents can begin alongside. That search gets the
    // writing projects through this promise, once both lists have settled.
    const listing = Promise.all([trashes.word.load(), trashes.latex.load()])
    const isComplete =
      !bridge.word ||
      (await findTrashedDocuments(bridge.word, {
        trashedProjects: listing.then(trashes.word.projects),
        knownProjects: writing.projects.state.items,
        isWanted: isFresh,
        // Documents and formats enter the state as they are found, so rows can appear while
        // loading is still true.
        onDocument: (item) => update((draft) => draft.documents.push(item)),
        onFormats: (projectID, formats) => update((draft) => (draft.formats[projectID] = formats))
      }))
    // The message of a failed list takes precedence, the writing one before the LaTeX one. The
    // general text is used only if both lists loaded but the search for documents was incomplete.
    const failure = (await listing).find(Boolean) ?? (isComplete ? undefined : "quorvel.documents.trashLoadFailed")
    if (isFresh()) set({ loading: false, error: failure ? t(failure) : "" })
  }

  // Looks the item up in the filtered list, so an item that has been removed or is hidden by the
  // search or filter is refused. Comparing keys keeps word:7 and latex:7 apart, since ids may
  // repeat between sources.
  const isAllowed = (action: TrashAction, item: TrashItem) =>
    !state.busy &&
    !state.loading &&
    (action === "restore" ? !item.restoreDisabled : item.source !== "document") &&
    items().some((listed) => trashKey(listed) === trashKey(item))

  async function act(action: TrashAction, item: TrashItem) {
    if (!isAllowed(action, item)) return
    const isFresh = freshness.supersede()
    set({ busy: true, actionError: "", notice: "" })
    const answer = await (item.source === "document"
      ? answerOf(bridge.word?.execute({ op: "restoreDocument", documentID: item.id }))
      : trashes[item.source].act(action, item.id))
    // Stands before the freshness check because the restored item belongs in the document list
    // even if the dialog was closed in the meantime.
    if (answer.ok && action === "restore") void refresh()
    if (!isFresh()) return
    // confirming stays as it is, so a failed purge keeps its confirmation open with the error in
    // it.
    if (!answer.ok) return set({ busy: false, actionError: t(refusalText(answer) ?? "quorvel.documents.actionFailed") })
    set({
      busy: false,
      confirming: false,
      notice: t(`quorvel.documents.${action === "restore" ? "trashRestored" : "trashPurged"}`, { name: nameOf(item) }),
      documents: state.documents.filter((other) => trashKey(other) !== trashKey(item))
    })
    // Documents that were deleted before their project can be listed only after it is restored.
    if (item.source === "word" && action === "restore") await load()
  }

  return {
    state,
    items,
    nameOf,
    open,
    close,
    load,
    isAllowed,
    act,
    search: (query: string) => set({ query }),
    filter: (filter: DocumentFilter) => set({ filter }),
    // Takes a snapshot, so the confirmation can still name the item after its row has left the
    // list. Clearing actionError keeps the error of an earlier action out of the new confirmation.
    askToPurge: (item: TrashItem) => set({ purge: snapshot(item), confirming: true, actionError: "" }),
    cancelPurge: () => set({ confirming: false, actionError: "" })
  }
}
