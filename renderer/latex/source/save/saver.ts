// Saving the open file, and the two ways out of a conflict.

import { batch, createComputed, on } from "solid-js"
import type { OpenFile } from "#renderer/latex/source/file/open.ts"
import { createLatexSaveQueue } from "#renderer/latex/source/save/queue.ts"
import type { LatexCollaborationSession } from "#renderer/latex/source/shared/session.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"

export type LatexSaver = ReturnType<typeof createLatexSaver>

const RESOLVED = { conflict: undefined, conflictOpen: false, error: "" }

export function createLatexSaver(tab: TabContext, file: OpenFile) {
  const { state, setState, t } = tab
  const blocked = () =>
    !tab.isCurrent() || !tab.writable() || state.loading || state.composing || Boolean(state.asset ?? state.conflict)
  const queue = createLatexSaveQueue(tab, file, blocked)
  let running: Promise<boolean> | undefined

  // A shared text gets stored by itself once the obstacle is gone, and then the alert is no longer true.
  createComputed(
    on(file.dirty, (isDirty) => !isDirty && state.error === t("quorvel.latex.saveFailed") && setState({ error: "" }))
  )

  /** True when the open text is stored. A call during a save gets that save's answer. */
  const save = () => (running ??= run().finally(() => (running = undefined)))

  async function run() {
    if (state.conflict) setState({ conflictOpen: true })
    if (blocked() || state.version === 0) return false
    if (!tab.hasFile(state.path)) {
      setState({ error: t("quorvel.latex.deletedDraft") })
      return false
    }
    const session = file.session()
    return tab.whileSaving(session ? () => awaitStored(session) : queue.save)
  }

  /** The server is the only writer of a shared text, so saving it is waiting for its word. */
  async function awaitStored(session: LatexCollaborationSession) {
    const isOpen = file.hold()
    // What keeps the text from being stored has not gone away, and she must not wait without knowing it.
    setState({ error: file.problem() })
    if (file.dirty() && (await session.waitForSync())) await session.waitForPersistence()
    if (!isOpen() || state.conflict) return false
    if (file.dirty()) {
      setState({ error: file.problem() || t("quorvel.latex.saveFailed") })
      return false
    }
    await file.readVersion()
    return isOpen()
  }

  /** Gives up the local text. */
  async function loadRemote() {
    if (!tab.writable() || !state.path) return
    // The shared text is newer than any read, and the local text never went into it.
    if (file.session()) return setState(RESOLVED)
    const isOpen = file.hold()
    const stored = await file.readStored()
    if (!isOpen()) return
    setState(stored ? { ...RESOLVED, ...stored, saved: stored.content } : { error: t("quorvel.workspace.failed") })
  }

  /** Puts the local text in the place of the stored one. */
  async function keepLocal() {
    const { conflict, content } = state
    if (!conflict || !tab.writable()) return false
    batch(() => {
      file.session()?.replace(content)
      setState({ ...RESOLVED, saved: conflict.content, version: conflict.version })
    })
    return save()
  }

  /** For work that needs the stored text to be the one on the screen. */
  async function settle() {
    const isUndecided = () => state.composing || state.conflict !== undefined
    if (isUndecided()) return false
    if ((file.dirty() || running) && !(await save())) return false
    return tab.isCurrent() && !file.dirty() && !isUndecided()
  }

  return { save, saving: () => running !== undefined, settle, loadRemote, keepLocal }
}
