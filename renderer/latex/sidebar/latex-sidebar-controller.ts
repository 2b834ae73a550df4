// When the file list offers each action, and what must happen before it.

import { createEffect, createMemo, createSignal, on } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { EntryKind, FileCommands, FolderCommands } from "#renderer/latex/sidebar/tree/file-tree-actions.tsx"
import { carriesFiles } from "#renderer/latex/sidebar/upload/drag.ts"
import { latexDroppedEntries, latexUploadEntries } from "#renderer/latex/sidebar/upload/entries.ts"
import type { UploadEntry } from "#renderer/latex/source/actions/transfers.ts"
import type { LatexController } from "#renderer/latex/source/source-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** `isLocked` tells that the project is being deleted, or that a decision on the agent's edits is being applied. */
export function createLatexSidebar(controller: LatexController, isLocked: () => boolean) {
  const { t } = useLanguage()
  const { state, setState, transfers, compilation } = controller
  const freshness = createFreshness({ scope: () => state.projectID })
  const busy = createMemo(
    () => isLocked() || state.loading || state.saving || compilation.isAwaited() || transfers.busy()
  )
  const canChange = () => controller.writable() && !busy()
  /** A second upload would wipe out the failures of the running one before they are read. */
  const takesDrops = () => controller.writable() && !isLocked() && !transfers.busy()

  // A save begins by itself, also under a drop or an open picker. What was chosen waits for its end.
  const [chosen, setChosen] = createSignal<UploadEntry[]>([])
  const enqueue = (entries: UploadEntry[]) => setChosen((waiting) => [...waiting, ...entries])
  createEffect(
    on([chosen, canChange], ([entries, isFree]) => {
      if (entries.length === 0 || !isFree) return
      setChosen([])
      void transfers.upload(entries)
    })
  )

  /** Renaming and choosing the main file act on the open file. */
  async function bringUp(path: string) {
    const isWanted = freshness.hold()
    if (state.path !== path) await controller.openFile(path)
    return isWanted() && state.path === path && state.version > 0 && canChange()
  }

  async function beginRename(path: string) {
    if (!canChange()) return
    if (controller.dirty() && !(await controller.save()))
      return setState({ error: t("quorvel.latex.saveBeforeRename") })
    if (await bringUp(path)) setState({ renameOpen: true, renamePath: path, createOpen: false, error: "" })
  }

  async function setMain(path: string) {
    if (!canChange()) return
    if (controller.dirty() && !(await controller.save())) return
    if (await bringUp(path)) await controller.setMain()
  }

  function pick(kind: EntryKind, folder: string) {
    if (!canChange()) return
    const isWanted = freshness.hold()
    const picker = document.createElement("input")
    Object.assign(picker, { type: "file", multiple: true, webkitdirectory: kind === "folder" })
    picker.addEventListener("change", () => {
      if (isWanted()) enqueue(latexUploadEntries(picker.files ?? [], folder))
    })
    picker.click()
  }

  async function drop(event: DragEvent, folder: string) {
    if (!event.dataTransfer || !carriesFiles(event)) return
    event.preventDefault()
    event.stopPropagation()
    if (!takesDrops()) return
    const isWanted = freshness.hold()
    try {
      const entries = await latexDroppedEntries(event.dataTransfer, folder)
      if (isWanted()) enqueue(entries)
    } catch (error) {
      console.warn("[latex] could not read what was dropped", error)
      if (isWanted()) setState({ error: t("quorvel.latex.uploadError") })
    }
  }

  const commands: FileCommands & FolderCommands = {
    rename: beginRename,
    delete: controller.requestDelete,
    setMain,
    create: transfers.startCreate,
    pick
  }

  return { busy, canChange, takesDrops, commands, drop }
}
