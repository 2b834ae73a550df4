// Decides when each action of the file list is available, and prepares the project for it.

import { createEffect, createMemo, createSignal, on } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { EntryKind, FileCommands, FolderCommands } from "#renderer/latex/sidebar/tree/file-tree-actions.tsx"
import { carriesFiles, latexDroppedEntries, latexUploadEntries } from "#renderer/latex/sidebar/upload-entries.ts"
import type { UploadEntry } from "#renderer/latex/source/actions/transfers.ts"
import type { LatexController } from "#renderer/latex/source/source-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** `isLocked` returns true while the project is being deleted or a review decision is being applied. */
export function createLatexSidebar(controller: LatexController, isLocked: () => boolean) {
  const { t } = useLanguage()
  const { state, setState, transfers, compilation } = controller
  const freshness = createFreshness({ scope: () => state.projectID })
  const busy = createMemo(
    () => isLocked() || state.loading || state.saving || compilation.hasWaitingChange() || transfers.busy()
  )
  const canChange = () => controller.writable() && !busy()
  /** A second upload would clear the list of failures before the user has read it. */
  const takesDrops = () => controller.writable() && !isLocked() && !transfers.busy()

  // An automatic save can start while the user drags or selects files. The upload then waits for it.
  const [waitingUploads, setWaitingUploads] = createSignal<UploadEntry[]>([])
  const enqueue = (entries: UploadEntry[]) => setWaitingUploads((waiting) => [...waiting, ...entries])
  createEffect(
    on([waitingUploads, canChange], ([entries, isFree]) => {
      if (entries.length === 0 || !isFree) return
      setWaitingUploads([])
      void transfers.upload(entries)
    })
  )

  /** Opens the file first, because renaming and setting the main file apply to the open file. */
  async function openForChange(path: string) {
    const isWanted = freshness.capture()
    if (state.path !== path) await controller.openFile(path)
    return isWanted() && state.path === path && state.version > 0 && canChange()
  }

  async function beginRename(path: string) {
    if (!canChange()) return
    if (controller.dirty() && !(await controller.save()))
      return setState({ error: t("quorvel.latex.saveBeforeRename") })
    if (await openForChange(path)) setState({ renameOpen: true, renamePath: path, createOpen: false, error: "" })
  }

  async function setMain(path: string) {
    if (!canChange()) return
    if (controller.dirty() && !(await controller.save())) return
    if (await openForChange(path)) await controller.setMain()
  }

  function chooseFiles(kind: EntryKind, folder: string) {
    if (!canChange()) return
    const isWanted = freshness.capture()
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
    const isWanted = freshness.capture()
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
    chooseFiles
  }

  return { busy, canChange, takesDrops, commands, drop }
}
