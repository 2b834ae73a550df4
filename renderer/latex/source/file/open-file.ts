// The file that is open in a tab: loading, editing and closing it.

import { batch, createComputed, createEffect, createMemo, on, onCleanup } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { createDrafts } from "#renderer/latex/source/file/drafts.ts"
import { latexFile } from "#renderer/latex/source/file/record.ts"
import { createSharing } from "#renderer/latex/source/file/sharing.ts"
import type { Project } from "#renderer/latex/source/project.ts"
import { contentHash } from "#renderer/latex/source/shared/receipts.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"
import { NO_FILE } from "#renderer/latex/source/source-state.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export type OpenFile = ReturnType<typeof createOpenFile>

const REFRESH_VERSION_AFTER_MS = 500
const JOIN_AGAIN_MS = { first: 4000, max: 300_000 }

export function createOpenFile(tab: TabContext, project: Project) {
  const { state, setState, props, t } = tab
  const { latex } = props.bridge
  const sharing = createSharing(tab, () => drafts)
  const drafts = createDrafts(tab, () => sharing.joinedSession())
  const opening = createFreshness()
  /** The id of an open text file. Empty for an asset, because its URL contains its path. */
  let fileID = ""

  /** Returns a function that returns false once this file has been closed or reopened. */
  function capture() {
    const isSameFile = opening.capture()
    return () => isSameFile() && tab.isCurrent()
  }

  /** Discards unsaved text without asking. */
  function close() {
    opening.invalidate()
    fileID = ""
    batch(() => {
      sharing.leave()
      setState({ ...NO_FILE, loading: false })
    })
  }

  /** Discards unsaved text without asking. Rejects if the file can't be read. */
  async function open(path: string) {
    // A reloaded file keeps its text meanwhile. An empty text would invalidate the cursor and the undo history.
    const content = path === state.path ? state.saved : ""
    batch(() => {
      close()
      setState({ path, content, saved: content, loading: true, error: "", deletePath: "" })
    })
    const isOpen = capture()
    try {
      await load(path, isOpen)
    } finally {
      if (isOpen()) setState({ loading: false })
    }
  }

  async function load(path: string, isOpen: () => boolean) {
    const answer = await latex.read(state.projectID, path).catch(logFailure("read a LaTeX file"))
    if (!isOpen()) return
    if (!answer?.ok) throw new Error("LaTeX file unavailable")
    const file = latexFile(answer.value)
    if (!file) throw new Error("Invalid LaTeX file")
    if (file.kind === "asset") return setState({ version: file.version, asset: { url: file.url, image: file.image } })

    const { id, content, version } = file
    const hash = await contentHash(content)
    if (!isOpen()) return
    const draft = tab.writable() ? drafts.restore(path, { content, version, hash }) : undefined
    fileID = id
    setState(draft ?? { content, saved: content, version })
    await joinSharedText(id, isOpen, draft !== undefined)
  }

  /** Tries again later, because the service may just be restarting. A cloud without shared texts never has a ticket. */
  async function joinSharedText(id: string, isOpen: () => boolean, hasDraft: boolean, pauseMs = JOIN_AGAIN_MS.first) {
    const renew = () => ticketFor(id)
    const ticket = await renew()
    if (!isOpen()) return
    if (ticket) sharing.join({ ticket, renew }, hasDraft)
    else setTimeout(joinSharedText, pauseMs, id, isOpen, hasDraft, Math.min(2 * pauseMs, JOIN_AGAIN_MS.max))
  }

  async function ticketFor(id: string) {
    const answer = await latex.collaboration(id).catch(logFailure("get a ticket for the shared text"))
    return answer?.ok && answer.value.url && answer.value.fileID ? answer.value : undefined
  }

  /** Reads the stored version of the open file. Returns undefined if that fails. */
  async function readStored() {
    const answer = await latex.read(state.projectID, state.path).catch(logFailure("read a LaTeX file again"))
    const file = answer?.ok ? latexFile(answer.value) : undefined
    return file?.kind === "text" ? { content: file.content, version: file.version } : undefined
  }

  /** Reads the bytes of the open binary file. Returns undefined if that fails. */
  async function readAsset() {
    const answer = await latex.asset(state.projectID, state.path).catch(logFailure("read a file for its preview"))
    return answer?.ok ? answer.value : undefined
  }

  function dirty() {
    const session = sharing.joinedSession()
    return session ? !session.isSaved() : state.content !== state.saved
  }

  const isUnsaved = createMemo(dirty)
  createComputed(() => isUnsaved() || setState({ saveFailure: undefined }))

  /** Why the open text can't be stored. Empty if nothing is known to prevent it, or if the conflict's notice says so. */
  const problem = createMemo(() => {
    if (sharing.problem() || !isUnsaved() || state.conflict) return sharing.problem()
    if (!tab.hasFile(state.path)) return t("quorvel.latex.deletedDraft")
    return state.saveFailure ? t(`quorvel.latex.${state.saveFailure}`) : ""
  })

  const editable = () => tab.writable() && !state.asset && state.version > 0

  /** Whether a shared text may still replace this one. It includes what is typed until then. */
  const awaitsSharing = () => state.loading || sharing.session()?.hasSynced() === false

  /** Called by an editor that is not bound to the shared text. */
  function edit(content: string) {
    if (editable() && !sharing.joinedSession()) setState({ content })
  }

  /** The collaboration server creates new versions when it stores the text. Only the file list has their numbers. */
  const refreshVersion = () => project.refreshFiles().catch(logFailure("read the version of a LaTeX file"))
  createEffect(() => {
    if (!sharing.session()?.storedHash()) return
    const timer = setTimeout(refreshVersion, REFRESH_VERSION_AFTER_MS)
    onCleanup(() => clearTimeout(timer))
  })

  // A moved file keeps its session, and thus its cursor and unsaved text.
  createComputed(
    on(project.listingCount, () => {
      const row = fileID ? state.files.find(({ id }) => id === fileID) : undefined
      if (!row) return
      setState({
        path: row.path,
        ...(sharing.joinedSession() && { version: Math.max(state.version, row.version ?? 0) })
      })
    })
  )

  return {
    ...sharing,
    capture,
    open,
    close,
    readStored,
    readAsset,
    refreshVersion,
    dirty,
    problem,
    editable,
    awaitsSharing,
    edit,
    hasShown: drafts.hasShown,
    forgetDraft: drafts.forget
  }
}
