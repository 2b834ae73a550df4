// The controller of a LaTeX tab: one project, its open file, and everything that is done to them.

import { createComputed } from "solid-js"
import { createLatexCompileController } from "#renderer/latex/compile/compile-controller.ts"
import { createLatexFileActions } from "#renderer/latex/source/actions/latex-file-actions.ts"
import { createLatexTransfers } from "#renderer/latex/source/actions/transfers.ts"
import { createOpenFile } from "#renderer/latex/source/file/open.ts"
import { createSwitching } from "#renderer/latex/source/file/switching.ts"
import { followTab } from "#renderer/latex/source/project/follow.ts"
import { createProject } from "#renderer/latex/source/project/project.ts"
import type { LatexTabProps } from "#renderer/latex/source/props.ts"
import { useLatexRecovery } from "#renderer/latex/source/recovery.tsx"
import { reportToWorkbench } from "#renderer/latex/source/reports.ts"
import { createLatexReviewing } from "#renderer/latex/source/save/review.ts"
import { createLatexSaver } from "#renderer/latex/source/save/saver.ts"
import { createTabContext } from "#renderer/latex/source/source-context.ts"

export type LatexController = ReturnType<typeof createLatexState>

export function createLatexState(props: LatexTabProps) {
  const tab = createTabContext(props)
  const { state, setState, writable } = tab
  const project = createProject(tab)
  const file = createOpenFile(tab, project)
  const saver = createLatexSaver(tab, file)
  const switching = createSwitching(tab, file, saver)
  const actions = createLatexFileActions(tab, { project, file, saver, switching })
  const [{ dirty }, { save }, { refreshFiles, refreshPDF }] = [file, saver, project]
  const compilation = createLatexCompileController(props, { state, setState, writable, dirty, save, refreshPDF })
  const { betweenCompiles } = compilation
  const transfers = createLatexTransfers(tab, { project, saver, createFile: actions.createFile, betweenCompiles })

  async function prepareDelete() {
    const isOtherWorkRunning = transfers.busy() || (state.saving && !saver.saving())
    return !state.loading && !isOtherWorkRunning && saver.settle()
  }
  const { prepareReview, applyReview } = createLatexReviewing(tab, { project, file, settle: prepareDelete })

  createComputed(() => setState({ pdfPage: props.pdfPage }))
  followTab(tab, project, file, switching)
  reportToWorkbench(tab, { dirty, save, discard: file.close, prepareDelete, prepareReview, applyReview })

  return {
    state,
    setState,
    writable,
    dirty,
    refreshFiles,
    refreshPDF,

    /** Saves or asks first where text would be lost. */
    openFile: useLatexRecovery()("file", switching.openFile, tab.isCurrent),
    discardQuestion: switching.discardQuestion,
    collaboration: file.session,
    /** The editor binds itself to this. While there is none, it shows `state.content` and calls `edit`. */
    sharedText: () => file.joined()?.text,
    editable: file.editable,
    edit: file.edit,
    readAsset: file.readAsset,

    save,
    loadRemote: saver.loadRemote,
    keepLocal: saver.keepLocal,
    /** Stores everything, with no compile running. */
    settle: () => betweenCompiles(prepareDelete),

    compile: compilation.compile,
    compilation,

    ...actions,
    renameFile: () => betweenCompiles(actions.renameFile),
    deleteFile: () => betweenCompiles(actions.deleteFile),
    transfers
  }
}
