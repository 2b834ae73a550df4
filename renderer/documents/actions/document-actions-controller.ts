// Creates, renames, deletes and imports documents. Only one of these operations runs at a time.

import { batch } from "solid-js"
import type { DocumentImportBatch, DocumentImportMode, DocumentImportProgress } from "#common/cloud/import.ts"
import { type ActionForm, ACTIONS, type DocumentAction, isComplete } from "#renderer/documents/actions/requests.ts"
import { answerOf } from "#renderer/documents/bridge.ts"
import { createdResource } from "#renderer/documents/created.ts"
import type { DocumentsController } from "#renderer/documents/documents-controller.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState } from "#renderer/kit/state.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"

export type DocumentsActions = ReturnType<typeof createDocumentsActions>

interface ActionsState {
  /** Whether the dialog is open. The form stays while the dialog closes, because it is still visible. */
  open: boolean
  form: ActionForm
  busy: boolean
  /** Null while the user still chooses what to import. */
  importing: DocumentImportProgress | null
  importResult: DocumentImportBatch | null
  error: string
}

export function createDocumentsActions({ props, bridge, latex, writing, trashes, refresh }: DocumentsController) {
  const { t } = useLanguage()
  const [state, update] = createState<ActionsState>({
    open: false,
    form: { action: "createLatex", id: "", title: "" },
    busy: false,
    importing: null,
    importResult: null,
    error: ""
  })
  const set = (change: Partial<ActionsState>) => update((draft) => Object.assign(draft, change))
  const showFailure = () => set({ error: t("quorvel.documents.actionFailed") })
  const isMounted = createFreshness().capture()

  /** Runs one operation. `isStillHere` tells `work` whether the user still looks at the home where it was started. */
  async function run(work: (isStillHere: () => boolean) => Promise<void>) {
    if (state.busy) return
    const { conversation } = props
    set({ busy: true, error: "" })
    try {
      await work(() => isMounted() && props.active && props.conversation === conversation)
    } catch (error) {
      logFailure("change the account's documents")(error)
      showFailure()
    }
    set({ busy: false, importing: null })
  }

  async function submit(isStillHere: () => boolean) {
    const form = { ...state.form, title: state.form.title.trim() }
    const answer = await answerOf(ACTIONS[form.action].send(props, form))
    if (!isMounted()) return
    if (!answer.ok) {
      if (answer.code === "disk-full") return set({ error: t("quorvel.latex.diskFull") })
      if (answer.code === "newer-data") return set({ error: t("desktop.local.newerData") })
      if (form.action === "join" && (answer.code === "missing" || answer.code === "invalid"))
        return set({ error: t("quorvel.documents.tokenRefused") })
      const isUnsaved = form.action === "deleteLatex" && answer.code === "locked"
      return isUnsaved ? set({ error: t("quorvel.latex.projectDeleteSaveFailed") }) : showFailure()
    }
    const id = createdID(form.action, answer.value)
    if (id === undefined) return showFailure()
    batch(() => {
      applyToLists(form)
      set({ open: false })
    })
    await refresh()
    if (id && isStillHere()) props.onOpen({ kind: ACTIONS[form.action].kind, id, title: form.title })
  }

  /** Updates the lists before they reload, which can be slow or fail: a deleted item must not stay visible. */
  function applyToLists({ action, id, title }: ActionForm) {
    const { kind } = ACTIONS[action]
    if (action === "renameLatex" || action === "renameDocument") props.onRenamed({ kind, id, title })
    if (action === "deleteLatex" || action === "deleteDocument") props.forgetVisit(kind, id)
    if (action === "deleteLatex" || action === "deleteProject") trashes[kind].addProject(id, title)
    if (action === "deleteLatex") latex.drop(id)
    if (action === "deleteProject") writing.projects.drop(id)
    if (action === "deleteDocument") writing.dropDocument(id)
  }

  async function importFiles(mode: DocumentImportMode, isStillHere: () => boolean) {
    const { filter } = props
    set({ importResult: null })
    const unsubscribe = bridge.subscribeDocumentImport((importing) => set({ importing }))
    const answer = await bridge.importDocuments(mode).finally(unsubscribe)
    if (!isMounted() || answer.status === "cancelled") return
    if (answer.status !== "complete") return showFailure()
    set({ importing: null, importResult: answer })
    const [first, ...others] = answer.documents
    // Refreshes after a failure too: an import whose confirmation was lost may have succeeded.
    await refresh()
    if (!first || !isStillHere()) return
    if (others.length + answer.issues.length + answer.notSubmitted.length > 0)
      return void (props.filter === filter && props.onFilter("all"))
    // The opened document shows that the import has succeeded.
    set({ importResult: null })
    props.onOpen(first)
  }

  return {
    state,
    dialog(action: DocumentAction, { id, title } = { id: "", title: "" }) {
      if (!state.busy) set({ open: true, form: { action, id, title }, error: "" })
    },
    edit: (change: Pick<Partial<ActionForm>, "title" | "engine">) =>
      update((draft) => Object.assign(draft.form, change)),
    close: () => void (state.busy || set({ open: false, error: "" })),
    submit: () => void (state.open && isComplete(state.form) && run(submit)),
    importFiles: (mode: DocumentImportMode) => run((isStillHere) => importFiles(mode, isStillHere)),
    dismissImport: () => set({ importResult: null })
  }
}

/** Returns null for actions that create nothing to open, and undefined if the answer lacks the expected id. */
function createdID(action: DocumentAction, answer: unknown) {
  if (action === "createLatex") return createdResource("latex.create", answer).projectID
  return action === "createDocument" ? createdResource("writing.document_create", answer).documentID : null
}
