// Operations on single files of the project. They don't reject: failures appear in `state.error`.

import { isRecord } from "#common/json.ts"
import type { LatexEngine } from "#common/latex/engine.ts"
import { isDocument, latexTransferPath } from "#common/latex/path.ts"
import { LATEX_TRASH_PAGE_SIZE } from "#common/latex/records.ts"
import { createErrorReports, unwrapResult } from "#renderer/latex/source/actions/error-reports.ts"
import { latexRenameIssue } from "#renderer/latex/source/actions/extension.ts"
import type { OpenFile } from "#renderer/latex/source/file/open-file.ts"
import { latexTrash } from "#renderer/latex/source/file/record.ts"
import type { Switching } from "#renderer/latex/source/file/switching.ts"
import type { Project } from "#renderer/latex/source/project.ts"
import type { LatexSaver } from "#renderer/latex/source/save/saver.ts"
import type { TabContext } from "#renderer/latex/source/source-context.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export function createLatexFileActions(
  tab: TabContext,
  { project, file, saver, switching }: { project: Project; file: OpenFile; saver: LatexSaver; switching: Switching }
) {
  const { state, setState, whileSaving, isCurrent } = tab
  const { latex } = tab.props.bridge
  const { refuse, withErrorReport } = createErrorReports(tab)
  const isIdle = () => isCurrent() && state.project !== undefined && !state.saving && !state.loading
  const mayWrite = () => isIdle() && tab.writable()

  async function setMain() {
    if (!mayWrite() || !isDocument(state.path)) return
    unwrapResult(await whileSaving(() => latex.setMain(state.projectID, state.path)))
    await project.refreshProject()
  }

  /** Takes effect with the next compile. Allowed while a text is being saved. */
  async function setEngine(engine: LatexEngine) {
    if (!tab.writable()) return
    unwrapResult(await latex.updateEngine(state.projectID, engine))
    await project.refreshProject()
  }

  /** `more` appends the next page. */
  async function loadTrash(more = false, open = true) {
    if (!isIdle()) return
    const listed = more ? state.trash : []
    const rows = latexTrash(unwrapResult(await whileSaving(() => latex.trash(state.projectID, listed.length))))
    if (!rows) throw new Error("Invalid page of deleted files")
    if (!isCurrent()) return
    const trashMore = rows.length === LATEX_TRASH_PAGE_SIZE
    setState({ trash: [...listed, ...rows], trashOpen: open || state.trashOpen, trashMore })
  }

  function canDelete(path: string) {
    if (!mayWrite() || !tab.hasFile(path)) return false
    if (path === state.project?.mainFile) return refuse("mainFileDeleteBlocked")
    return !file.dirty() || refuse("saveBeforeDelete")
  }

  function requestDelete(path: string) {
    if (canDelete(path)) setState({ deletePath: path, error: "" })
  }

  async function deleteFile() {
    const path = state.deletePath
    if (!canDelete(path)) return
    unwrapResult(await whileSaving(() => latex.deleteFile(state.projectID, path)))
    if (!isCurrent()) return
    if (path === state.path) file.close()
    file.forgetDraft(path)
    tab.setFiles(state.files.filter((row) => row.path !== path).map((row) => ({ ...row })))
    setState({ deletePath: "" })
    await loadTrash(false, false)
  }

  async function renameFile() {
    if (!mayWrite() || state.version === 0) return
    if (file.dirty()) return refuse("saveBeforeRename")
    const from = state.path
    const typed = state.renamePath.trim()
    const to = latexTransferPath(typed)
    if (!typed || to === from) return
    if (!to) return refuse("invalidPath")
    const issue = latexRenameIssue(from, to, state.asset !== undefined)
    if (issue) return refuse(issue)
    if (tab.isTaken(to, from)) return refuse("fileExists")

    const isRenamed = await whileSaving(() => move(from, to))
    if (!isCurrent()) return
    setState({ renameOpen: false })
    // An open text has already followed its row to the new path, unless the service gave the file a new id.
    if (tab.hasFile(state.path)) await switching.reloadIfOutdated()
    else if (file.dirty()) return refuse("deletedDraft")
    else if (isRenamed) await file.open(to)
    else file.close()
    if (!isRenamed) refuse("renameIncomplete")
    await project.refreshProject()
  }

  async function move(from: string, to: string) {
    // No version check for a shared text, which gets a new version whenever somebody types. It follows its file.
    const version = file.joinedSession() ? undefined : state.version
    const answer = await latex.renameFile(state.projectID, from, to, version).catch(logFailure("rename a LaTeX file"))
    await project.refreshFiles()
    return Boolean(
      answer?.ok && isRecord(answer.value) && answer.value["renamed"] === true && answer.value["path"] === to
    )
  }

  async function restoreFile(fileID: string) {
    if (!mayWrite()) return
    const answer = await whileSaving(() => latex.restoreFile(state.projectID, fileID))
    if (!answer.ok) return refuse("restoreFailed")
    setState({ trash: state.trash.filter(({ id }) => id !== fileID) })
    await project.refreshFiles()
  }

  async function createFile() {
    const typed = state.newPath.trim()
    if (!mayWrite() || !typed) return
    const path = latexTransferPath(typed)
    if (!path) return refuse("invalidPath")
    if (state.composing || state.conflict) return refuse("saveBeforeFiles")
    if (!(await saver.ensureSaved())) return
    if (tab.isTaken(path)) return refuse("fileExists")

    await whileSaving(async () => {
      unwrapResult(await latex.createFile(state.projectID, path))
      await project.refreshFiles()
    })
    if (!isCurrent()) return
    // Opens the file before the form closes, so that the focus goes to the file's row.
    await switching.openFile(path)
    setState({ newPath: "", createOpen: false })
  }

  return {
    setMain: withErrorReport("set the main file", setMain),
    setEngine: withErrorReport("change a project's compiler", setEngine),
    loadTrash: withErrorReport("list the deleted files", loadTrash),
    requestDelete,
    deleteFile: withErrorReport("delete a LaTeX file", deleteFile),
    renameFile: withErrorReport("rename a LaTeX file", renameFile),
    restoreFile: withErrorReport("restore a LaTeX file", restoreFile),
    createFile: withErrorReport("create a LaTeX file", createFile)
  }
}
