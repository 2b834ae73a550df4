// Creating, renaming, deleting and importing. One of them runs at a time.

import { batch } from "solid-js"
import type { DocumentImportBatch, DocumentImportMode } from "#common/cloud/import.ts"
import { type ActionForm, ACTIONS, type DocumentAction, isComplete } from "#renderer/documents/actions/requests.ts"
import { answerOf } from "#renderer/documents/bridge.ts"
import { createdResource } from "#renderer/documents/created.ts"
import type { DocumentsController } from "#renderer/documents/documents-controller.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createState } from "#renderer/kit/state.ts"
import { failed } from "#renderer/platform/failed.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export type DocumentsActions = ReturnType<typeof createDocumentsActions>

interface ActionsState {
  /** The dialog is open. Its form stays while it closes. */
  open: boolean
  form: ActionForm
  busy: boolean
  importing: boolean
  importResult: DocumentImportBatch | null
  error: string
}

export function createDocumentsActions({ props, bridge, latex, writing, trashes, refresh }: DocumentsController) {
  const { t } = useLanguage()
  const [state, update] = createState<ActionsState>({
    open: false,
    form: { action: "createLatex", id: "", title: "" },
    busy: false,
    importing: false,
    importResult: null,
    error: ""
  })
  const set = (change: Partial<ActionsState>) => update((draft) => Object.assign(draft, change))
  const fail = () => set({ error: t("quorvel.documents.actionFailed") })
  const isMounted = createFreshness().hold()

  /** `work` is given a test of whether the user still looks at the home from which she began it. */
  async function run(work: (isStillHere: () => boolean) => Promise<void>) {
    if (state.busy) return
    const { conversation } = props
    set({ busy: true, error: "" })
    try {
      await work(() => isMounted() && props.active && props.conversation === conversation)
    } catch (error) {
      failed("change the account's documents")(error)
      fail()
    }
    set({ busy: false, importing: false })
  }

  async function submit(isStillHere: () => boolean) {
    const form = { ...state.form, title: state.form.title.trim() }
    const answer = await answerOf(ACTIONS[form.action].send(props, form))
    if (!isMounted()) return
    if (!answer.ok) {
      if (answer.code === "disk-full") return set({ error: t("quorvel.latex.diskFull") })
      const isUnsaved = form.action === "deleteLatex" && answer.code === "locked"
      return isUnsaved ? set({ error: t("quorvel.latex.projectDeleteSaveFailed") }) : fail()
    }
    const id = createdID(form.action, answer.value)
    if (id === undefined) return fail()
    batch(() => {
      noteChange(form)
      set({ open: false })
    })
    await refresh()
    if (id && isStillHere()) props.onOpen({ kind: ACTIONS[form.action].kind, id, title: form.title })
  }

  /** At once, so that nothing deleted stays on screen when the lists are slow to come or fail. */
  function noteChange({ action, id, title }: ActionForm) {
    const { kind } = ACTIONS[action]
    if (action === "renameLatex" || action === "renameDocument") props.onRenamed({ kind, id, title })
    if (action === "deleteLatex" || action === "deleteDocument") props.forgetVisit(kind, id)
    if (action === "deleteLatex" || action === "deleteProject") trashes[kind].track(id, title)
    if (action === "deleteLatex") latex.drop(id)
    if (action === "deleteProject") writing.projects.drop(id)
    if (action === "deleteDocument") writing.dropDocument(id)
  }

  async function importFiles(mode: DocumentImportMode, isStillHere: () => boolean) {
    const { filter } = props
    set({ importing: true, importResult: null })
    const answer = await bridge.importDocuments(mode)
    if (!isMounted() || answer.status === "cancelled") return
    if (answer.status !== "complete") return fail()
    set({ importing: false, importResult: answer })
    const [first, ...others] = answer.documents
    // Also after a failure: what was not confirmed may be there all the same.
    await refresh()
    if (!first || !isStillHere()) return
    if (others.length + answer.issues.length + answer.notSubmitted.length > 0)
      return void (props.filter === filter && props.onFilter("all"))
    // What opens tells by itself that it has arrived.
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

/** Null for an action that makes nothing to open; nothing when the answer should name it and does not. */
function createdID(action: DocumentAction, answer: unknown) {
  if (action === "createLatex") return createdResource("latex.create", answer).projectID
  return action === "createDocument" ? createdResource("writing.document_create", answer).documentID : null
}
