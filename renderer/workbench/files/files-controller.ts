import { createComputed, createEffect, createMemo, on, untrack } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState } from "#renderer/kit/state.ts"
import { onWindowReturn } from "#renderer/kit/window-return.ts"
import type { FolderFiles, SessionFileActivity } from "#renderer/platform/event/session.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { type SessionDocument, sessionDocumentTitle } from "#renderer/session/documents/document.ts"
import { generatedPaths } from "#renderer/workbench/files/activity/generated.ts"
import { createFolder } from "#renderer/workbench/files/folder.ts"
import type { FileFilter } from "#renderer/workbench/shell/modules.ts"

const COLLAPSE_ABOVE = 20

export interface FilesPanelProps {
  bridge: FolderFiles | undefined
  directory: string
  /** The name of the other computer on which the files are. Undefined if programs of this one can open them. */
  computer?: string | undefined
  /** Changes with the conversation, the account and the server. */
  scope: string
  /** Whether the panel is visible. A hidden panel loads nothing. */
  active: boolean
  activity: SessionFileActivity | undefined
  documents: readonly SessionDocument[]
  filter: FileFilter
  /** The path of the open file, or "". */
  selected: string
  onFilter: (filter: FileFilter) => void
  onSelect: (path: string) => void
  onOpenDocument: (item: SessionDocument) => void
}

/** State that is reset when another conversation is shown. */
interface ConversationState {
  searching: boolean
  query: string
  /** The folders that the user has toggled, outside of a search and during the current one. */
  open: Record<string, boolean>
  searchOpen: Record<string, boolean>
  notice: "saved" | "saveFailed" | "saveInUse" | "revealFailed" | null
}

const newConversationState = (): ConversationState => ({
  searching: false,
  query: "",
  open: {},
  searchOpen: {},
  notice: null
})

export type FilesController = ReturnType<typeof createFilesController>

export function createFilesController(props: FilesPanelProps) {
  const { t } = useLanguage()
  const [state, update] = createState<ConversationState & { saving: boolean }>({
    ...newConversationState(),
    saving: false
  })
  const scope = createMemo(() => props.scope)
  const freshness = createFreshness({ scope })
  const active = createMemo(() => props.active)
  const directory = createMemo(() => props.directory)
  const folder = createMemo(() => (props.bridge && directory() ? createFolder(props.bridge, directory()) : undefined))
  const allFiles = createMemo(() => folder()?.listing()?.files ?? [])

  const searchText = createMemo(() => state.query.trim().toLowerCase())
  const matches = (text: string) => text.toLowerCase().includes(searchText())
  const files = createMemo(() => allFiles().filter(({ path }) => matches(path)))
  const documents = createMemo(() => props.documents.filter((item) => matches(sessionDocumentTitle(t, item))))
  const generated = createMemo(() =>
    generatedPaths(directory(), allFiles(), props.activity, folder()?.listing()?.managed)
  )
  const generatedFiles = createMemo(() => files().filter(({ path }) => generated().has(path)))
  const generatedDocuments = createMemo(() => documents().filter((item) => item.generated))

  const refresh = () => untrack(() => void (active() && folder()?.refresh()))
  createEffect(on([folder, active, () => props.activity], refresh))
  listenTo("quorvel:terminal-rest", refresh)
  onWindowReturn(refresh)
  createComputed(
    on([scope, directory], () => update((draft) => Object.assign(draft, newConversationState())), { defer: true })
  )

  /** During a search all folders start expanded, so that matches are visible. */
  function isExpanded(path: string, count: number) {
    return (
      (searchText() ? state.searchOpen : state.open)[folderKey(path)] ??
      (searchText() !== "" || count <= COLLAPSE_ABOVE)
    )
  }

  function toggle(path: string, count: number) {
    const next = !isExpanded(path, count)
    const openField = searchText() ? "searchOpen" : "open"
    update((draft) => (draft[openField][folderKey(path)] = next))
  }

  /** Shows the result only if the same conversation is still visible. */
  async function runWithNotice(failure: ConversationState["notice"], work: () => Promise<ConversationState["notice"]>) {
    const isCurrent = freshness.capture()
    update((draft) => (draft.notice = null))
    const notice = await work().catch((error: unknown) => {
      console.warn(`An action of the files panel ended with ${failure}`, error)
      return failure
    })
    if (isCurrent()) update((draft) => (draft.notice = notice))
  }

  async function save(path: string) {
    const source = folder()
    if (!source || state.saving) return
    update((draft) => (draft.saving = true))
    await runWithNotice("saveFailed", async () => {
      const result = await source.save(path)
      if (result === "file-in-use") return "saveInUse"
      return result ? "saved" : null
    })
    update((draft) => (draft.saving = false))
  }

  function reveal(path?: string) {
    const source = folder()
    return runWithNotice("revealFailed", async () => ((await source?.reveal?.(path)) ? null : "revealFailed"))
  }

  return {
    state,
    folder,
    allFiles,
    files,
    documents,
    generated,
    generatedFiles,
    generatedDocuments,
    generatedCount: () => generatedFiles().length + generatedDocuments().length,
    allCount: () => files().length + documents().length,
    hasQuery: () => searchText() !== "",
    active,
    computer: () => props.computer,
    history: () => props.activity?.history,
    isLoading: () => folder() !== undefined && !folder()?.listing() && props.documents.length === 0,
    canReveal: () => props.bridge?.reveal !== undefined,
    refresh,
    isExpanded,
    toggle,
    save,
    reveal,
    openDocument: (item: SessionDocument) => props.onOpenDocument(item),
    filter: () => props.filter,
    setFilter: (filter: FileFilter) => props.onFilter(filter),
    selected: () => props.selected,
    select(path: string) {
      update((draft) => (draft.notice = null))
      props.onSelect(path)
    },
    setSearching: (searching: boolean) => update((draft) => Object.assign(draft, { searching, query: "" })),
    setQuery: (query: string) => update((draft) => Object.assign(draft, { query, searchOpen: {} }))
  }
}

/** The slash prevents collisions with properties of objects, for example in a folder named "constructor". */
const folderKey = (path: string) => `${path}/`
