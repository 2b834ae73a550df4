// Opens the project when its tab is first shown. Refreshes it when the tab or the window becomes active again, and when
// a tool has changed the project.

import { createEffect, createMemo, on } from "solid-js"
import type { LatexFile } from "#common/latex/records.ts"
import { onWindowReturn } from "#renderer/kit/window-return.ts"
import type { OpenFile } from "#renderer/latex/source/file/open-file.ts"
import type { Switching } from "#renderer/latex/source/file/switching.ts"
import type { Project } from "#renderer/latex/source/project.ts"
import { MissingProjectError, useLatexRecovery } from "#renderer/latex/source/recovery.tsx"
import type { TabContext } from "#renderer/latex/source/source-context.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export function refreshWhenActive(tab: TabContext, project: Project, file: OpenFile, switching: Switching) {
  const { state, setState, props, isCurrent, t } = tab
  const recover = useLatexRecovery()
  let isRunning = false
  /** Whether the tab's props have changed since the last refresh began. */
  let isOutdated = false

  const refresh = recover("project", refreshWhileOutdated, isCurrent)
  const refreshKey = createMemo(() => JSON.stringify([props.active, props.revision, props.renamedFile]))
  const preferredPath = createMemo(() => props.preferredPath)
  createEffect(
    on([refreshKey, preferredPath], ([key, path], before) => {
      const isOnlyPathCleared = key === before?.[0] && !path
      if (!props.active || isOnlyPathCleared) return
      isOutdated = true
      if (!isRunning) void refresh()
    })
  )

  const refreshOnReturn = recover(
    "project",
    () =>
      refreshAll().catch((error) => {
        // The project was deleted in another window. After any other failure, the current content stays visible.
        if (error instanceof MissingProjectError && !file.dirty()) throw error
        logFailure("refresh a LaTeX project")(error)
      }),
    isCurrent
  )
  onWindowReturn(() => {
    if (props.active && state.project && !isRunning) void refreshOnReturn()
  })

  async function refreshWhileOutdated() {
    isRunning = true
    try {
      while (isOutdated && isCurrent()) await (state.project ? refreshAll() : openProject())
    } catch (error) {
      // The failure view would replace the unsaved text.
      if (!file.dirty()) throw error
      logFailure("refresh a LaTeX project")(error)
      setState({ error: t("quorvel.workspace.failed") })
    } finally {
      isRunning = false
    }
  }

  async function openProject() {
    setState({ projectID: props.projectID, loading: true })
    while (isOutdated && isCurrent()) {
      isOutdated = false
      await Promise.all([project.refreshProject(), project.refreshFiles()])
    }
    if (!isCurrent()) return
    void project.lookForPDF()
    const path = firstFile(state.files, [takePreferredPath(), state.project?.mainFile])
    if (path) await file.open(path)
    else setState({ loading: false })
  }

  async function refreshAll() {
    isOutdated = false
    // If the project is missing, the request for its files reports that.
    project
      .refreshProject()
      .catch(
        (error) => error instanceof MissingProjectError || logFailure("refresh the record of a LaTeX project")(error)
      )
    void project.lookForPDF()
    if (!(await project.refreshFiles())) return

    const preferred = takePreferredPath()
    const renamedFile = props.renamedFile
    const isClean = !file.dirty() && !state.composing
    if (preferred && preferred !== state.path && props.active && isClean) return switching.openFile(preferred)
    if (!state.path || tab.hasFile(state.path)) return switching.reloadIfOutdated()
    if (!isClean) return
    if (renamedFile?.from === state.path && tab.hasFile(renamedFile.to)) return file.open(renamedFile.to)
    file.close()
  }

  /** Clears the requested path. Otherwise the tab would return to that file with each new revision. */
  function takePreferredPath() {
    const path = props.preferredPath
    // A tool may name a file before it has created it.
    if (!path || !tab.hasFile(path)) return undefined
    props.onWorkspaceState({ targetPath: undefined })
    return path
  }
}

export function firstFile(files: readonly LatexFile[], preferred: readonly (string | undefined)[]) {
  const paths = files.filter((file) => !file.directory).map((file) => file.path)
  const named = [...preferred, "main.tex"].find((path) => path !== undefined && paths.includes(path))
  return named ?? paths.find((path) => path.endsWith(".tex"))
}
