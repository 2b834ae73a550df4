// Saves the open file, and resolves conflicts.

import { batch, createEffect, createMemo, onCleanup } from "solid-js"
import type { OpenFile } from "#renderer/latex/source/file/open-file.ts"
import { type StoredText, versionIn } from "#renderer/latex/source/file/record.ts"
import type { LatexCollaborationSession } from "#renderer/latex/source/shared/session.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"
import type { LatexState } from "#renderer/latex/source/source-state.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export type LatexSaver = ReturnType<typeof createLatexSaver>

const SAVE_EVERY_MS = 2000
const NO_CONFLICT = { conflict: undefined, conflictOpen: false, error: "" }

export function createLatexSaver(tab: TabContext, file: OpenFile) {
  const { state, setState, t } = tab
  const blocked = () =>
    !tab.isCurrent() || !tab.writable() || state.loading || state.composing || Boolean(state.asset ?? state.conflict)
  const unsharedSaver = createUnsharedSaver(tab, file, { blocked, fail })
  let runningSave: Promise<boolean> | undefined

  /** Resolves to true if the open text is stored. Concurrent calls share one save. */
  const save = () => (runningSave ??= startSave().finally(() => (runningSave = undefined)))

  // A session stores its text by itself. Without one, a restored draft would stay unsaved until the next compile.
  const needsSave = createMemo(() => !file.session() && !state.loading && !state.conflict && file.dirty())
  createEffect(() => {
    if (!needsSave()) return
    const timer = setInterval(save, SAVE_EVERY_MS)
    onCleanup(() => clearInterval(timer))
  })

  function fail(saveFailure: LatexState["saveFailure"]): false {
    setState({ saveFailure })
    return false
  }

  async function startSave() {
    if (state.conflict) setState({ conflictOpen: true })
    if (blocked() || state.version === 0) return false
    if (!tab.hasFile(state.path)) return fail("saveFailed")
    const session = file.session()
    return tab.whileSaving(session ? () => awaitStored(session) : unsharedSaver.save)
  }

  /** Only the server writes a shared text, so saving means waiting for its acknowledgement. */
  async function awaitStored(session: LatexCollaborationSession) {
    const isOpen = file.capture()
    if (file.dirty() && (await session.waitForSync())) await session.waitForPersistence()
    if (!isOpen() || state.conflict) return false
    if (file.dirty()) return fail("saveFailed")
    await file.refreshVersion()
    return isOpen()
  }

  /** Discards the local text. */
  async function loadRemote() {
    if (!tab.writable() || !state.path) return
    // The session's text is newer than any stored version, and never included the local text.
    if (file.session()) return setState(NO_CONFLICT)
    const isOpen = file.capture()
    const stored = await file.readStored()
    if (!isOpen()) return
    setState(stored ? { ...NO_CONFLICT, ...stored, saved: stored.content } : { error: t("quorvel.workspace.failed") })
  }

  /** Replaces the stored text with the local one. */
  async function keepLocal() {
    const { conflict, content } = state
    if (!conflict || !tab.writable()) return false
    batch(() => {
      file.session()?.replace(content)
      setState({ ...NO_CONFLICT, saved: conflict.content, version: conflict.version })
    })
    return save()
  }

  /** For operations that need the stored text to match the visible one. */
  async function ensureSaved() {
    const isUndecided = () => state.composing || state.conflict !== undefined
    if (isUndecided()) return false
    if ((file.dirty() || runningSave) && !(await save())) return false
    return tab.isCurrent() && !file.dirty() && !isUndecided()
  }

  return { save, saving: () => runningSave !== undefined, ensureSaved, loadRemote, keepLocal }
}

/**
 * Saves a file without a collaboration session. The service checks the version that the edit is based on. `save` repeats
 * until text that was typed during it is stored too.
 */
function createUnsharedSaver(
  tab: TabContext,
  file: OpenFile,
  { blocked, fail }: { blocked: () => boolean; fail: (reason: LatexState["saveFailure"]) => false }
) {
  const { state, setState, props } = tab

  async function save() {
    const isOpen = file.capture()
    while (file.dirty()) {
      if (blocked()) return false
      const { content, saved, version } = state
      const written = await write({ content, version })
      if (written === "disk-full") return isOpen() && fail("diskFull")
      const stored = written ?? (isOpen() ? await file.readStored() : undefined)
      if (!isOpen()) return false

      if (!stored || (stored.version === version && stored.content !== content)) return fail("saveFailed")
      // An earlier save may have succeeded although its answer was lost.
      const isKnown = stored.content === content || stored.content === saved || file.hasShown(stored.content)
      if (!isKnown) {
        setState({ conflict: stored, conflictOpen: true })
        return false
      }
      setState({ saved: stored.content, version: stored.version })
    }
    return true
  }

  async function write({ content, version }: StoredText) {
    const answer = await props.bridge.latex
      .save(state.projectID, state.path, content, version)
      .catch(logFailure("save a LaTeX file"))
    if (answer?.ok === false && answer.code === "disk-full") return answer.code
    const storedVersion = answer?.ok ? versionIn(answer.value) : 0
    return storedVersion >= version ? { content, version: storedVersion } : undefined
  }

  return { save }
}
