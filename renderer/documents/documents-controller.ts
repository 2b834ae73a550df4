// State of the documents home: its lists, which are loaded again each time that it becomes visible.

import { createComputed, createMemo, createSignal, on, untrack } from "solid-js"
import { documentProjects, filterRow } from "#renderer/documents/list/documents-rows.ts"
import { createLatexList } from "#renderer/documents/list/latex.ts"
import { createWritingLists } from "#renderer/documents/list/writing.ts"
import type { DocumentsHomeProps } from "#renderer/documents/props.ts"
import { createProjectTrash, latexTrashService, writingTrashService } from "#renderer/documents/trash/projects.ts"
import { showsKind } from "#renderer/documents/types.ts"
import { onWindowReturn } from "#renderer/kit/window-return.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export type DocumentsController = ReturnType<typeof createDocumentsController>

export function createDocumentsController(props: DocumentsHomeProps) {
  const { t } = useLanguage()
  // Read once and without tracking: the lists and trashes below are built for this bridge and
  // account, so a later change of these props doesn't reach them.
  const { bridge, accountID } = untrack(() => ({ bridge: props.bridge, accountID: props.accountID }))
  const [query, setQuery] = createSignal("")
  const active = createMemo(() => props.active)
  // Without writing documents the filter buttons are hidden, so a stored filter must not apply.
  const filter = createMemo(() => (bridge.word ? props.filter : "all"))
  const showsWriting = createMemo(() => showsKind(filter(), "word"))
  const latex = createLatexList(bridge.latex)
  const writing = createWritingLists(bridge.word, () => active() && showsWriting())

  const allRows = createMemo(() =>
    documentProjects(
      { word: writing.projects.state.items, latex: latex.state.projects, documents: writing.documents() },
      t("quorvel.documents.ungrouped")
    )
  )
  // Kept apart from `allRows`, so typing in the search filters the rows without grouping the
  // projects again. `flatMap` lets `filterRow` drop a row or give several.
  const rows = createMemo(() => allRows().flatMap((row) => filterRow(row, filter(), query())))
  // `loading` and `failed` look at these three lists only. Documents of shared projects load
  // separately through `loadShared` and don't count here.
  const lists = [latex.state, writing.projects.state, writing.ownDocuments.state]

  // Starts the three loads together and resolves when all have finished, so one slow service
  // doesn't delay the start of the others.
  async function refresh() {
    await Promise.all([writing.loadProjects(), writing.ownDocuments.load(), latex.load()])
  }

  const conversation = createMemo(() => props.conversation)
  // Also runs at creation, which is the first load. After that it runs when the home becomes
  // active or the conversation changes while it is active. The memos keep an assignment of the
  // same value from loading again.
  createComputed(on([active, conversation], ([isActive]) => isActive && void refresh()))
  onWindowReturn(() => untrack(active) && refresh())
  // Deferred, so it stays quiet at creation. It loads the shared documents when the filter goes
  // from hiding writing documents to showing them.
  createComputed(on(showsWriting, (shows) => shows && void writing.loadShared(), { defer: true }))

  return {
    props,
    bridge,
    active,
    filter,
    query,
    setQuery,
    latex,
    writing,
    rows,
    loading: () => lists.some((list) => list.loading),
    failed: () => lists.some((list) => list.failed),
    refresh,
    trashes: {
      word: createProjectTrash(writingTrashService(bridge.word)),
      latex: createProjectTrash(latexTrashService(bridge.latex, accountID))
    }
  }
}
