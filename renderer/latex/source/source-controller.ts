// The controller of a LaTeX tab: its project, the open file, and all operations on them.

import { createComputed, createEffect, createMemo, on, onCleanup } from "solid-js"
import { createLatexCompileController } from "#renderer/latex/compile/compile-controller.ts"
import { createLatexFileActions } from "#renderer/latex/source/actions/latex-file-actions.ts"
import { createLatexTransfers } from "#renderer/latex/source/actions/transfers.ts"
import { createOpenFile } from "#renderer/latex/source/file/open-file.ts"
import { createSwitching } from "#renderer/latex/source/file/switching.ts"
import { createProject } from "#renderer/latex/source/project.ts"
import type { LatexTabProps, TabEditor } from "#renderer/latex/source/props.ts"
import { useLatexRecovery } from "#renderer/latex/source/recovery.tsx"
import { refreshWhenActive } from "#renderer/latex/source/refresh.ts"
import { createReviewOperations } from "#renderer/latex/source/save/review.ts"
import { createLatexSaver } from "#renderer/latex/source/save/saver.ts"
import { createTabContext, type TabContext } from "#renderer/latex/source/source-context.ts"

export type LatexController = ReturnType<typeof createLatexState>

export function createLatexState(props: LatexTabProps) {
  const tab = createTabContext(props)
  const { state, setState, writable } = tab
  const project = createProject(tab)
  const file = createOpenFile(tab, project)
  const saver = createLatexSaver(tab, file)
  const switching = createSwitching(tab, file, saver)
  const actions = createLatexFileActions(tab, { project, file, saver, switching })
  const { dirty } = file
  const { save } = saver
  const { refreshFiles, refreshPDF } = project
  const compilation = createLatexCompileController(props, { state, setState, writable, dirty, save, refreshPDF })
  const { runBetweenCompiles } = compilation
  const transfers = createLatexTransfers(tab, { project, saver, createFile: actions.createFile, runBetweenCompiles })

  async function prepareDelete() {
    const isOtherWorkRunning = transfers.busy() || (state.saving && !saver.saving())
    return !state.loading && !isOtherWorkRunning && saver.ensureSaved()
  }
  const { prepareReview, applyReview } = createReviewOperations(tab, { project, file, ensureSaved: prepareDelete })

  createComputed(() => setState({ pdfPage: props.pdfPage }))
  refreshWhenActive(tab, project, file, switching)
  reportToWorkbench(tab, { dirty, save, discard: file.close, prepareDelete, prepareReview, applyReview })

  return {
    state,
    setState,
    writable,
    dirty,
    refreshFiles,
    refreshPDF,

    /** Saves first, or asks if text would be lost. */
    openFile: useLatexRecovery()("file", switching.openFile, tab.isCurrent),
    discardQuestion: switching.discardQuestion,
    collaboration: file.session,
    /** The editor binds to this text. If undefined, it shows `state.content` and calls `edit`. */
    sharedText: () => file.joinedSession()?.text,
    editable: file.editable,
    awaitsSharing: file.awaitsSharing,
    edit: file.edit,
    textProblem: file.problem,
    readAsset: file.readAsset,

    save,
    loadRemote: saver.loadRemote,
    keepLocal: saver.keepLocal,
    /** Saves everything between two compiles. */
    ensureSaved: () => runBetweenCompiles(prepareDelete),

    compile: compilation.compile,
    compilation,

    ...actions,
    renameFile: () => runBetweenCompiles(actions.renameFile),
    deleteFile: () => runBetweenCompiles(actions.deleteFile),
    transfers
  }
}

/** Reports the tab's state to the workbench, and through it to the agent. */
function reportToWorkbench({ state, props, isCurrent }: TabContext, editor: TabEditor) {
  onCleanup(props.registerEditor(editor))

  // Hidden tabs report too. A tab that was never shown would count as loading, and block reviews and the deletion.
  const dirty = createMemo(() => editor.dirty())
  createEffect(
    on([() => state.loading, dirty], ([loading, dirty]) => props.onWorkspaceState({ loading, dirty, failed: false }))
  )
  const title = createMemo(() => state.project?.title)
  createEffect(on(title, (title) => title && props.onWorkspaceState({ title })))

  // While another file loads, the previous path is kept, so that the agent always sees an open file.
  const shownPath = createMemo((before: string) => (state.loading ? before : state.path), "")
  createEffect(
    on([shownPath, () => state.mode], ([path, mode]) => path && props.onWorkspaceState({ place: { path, mode } }))
  )
  const scope = createMemo(() => (props.selectionActive && shownPath() ? props.selectionScope : undefined))
  createEffect(
    on(scope, (scope) => {
      if (!scope) return
      createEffect(on(shownPath, (path) => path && isCurrent() && props.onSelectFile(scope, path)))
      onCleanup(() => props.onSelectFile(scope, undefined))
    })
  )
}
