// Shows what the app's own tools work on: in the document's tab, or in a panel if its module has no tabs.

import { batch } from "solid-js"
import type { ToolEvent, ToolProgressEvent, ToolResultEvent } from "#renderer/platform/event/tool.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { lambrekDocumentType } from "#renderer/session/documents/document.ts"
import { SessionDocumentRegistry } from "#renderer/session/documents/registry.ts"
import type { createCompileFollower } from "#renderer/workbench/latex/compile.ts"
import type { LatexTaskNavigation } from "#renderer/workbench/latex/task-navigation.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import { isWorkspaceModule, type WorkspaceModule } from "#renderer/workbench/shell/modules.ts"
import { opensAsTab } from "#renderer/workbench/shell/shell-actions.ts"
import {
  type Activity,
  isDismissed,
  isForVisibleConversation,
  revealPatch,
  runningActivity,
  type ShellState,
  type ShellStore
} from "#renderer/workbench/shell/state/shell-state.ts"
import type { WorkspaceTabStore } from "#renderer/workbench/tabs/workspace-tab-store.ts"

type Change = Partial<ShellState>

/**
 * Each event first links its document to a conversation and only then passes the filter for the
 * visible one, because links are also kept for conversations in the background. Progress and
 * results then change the store in one batch, so the tab, the panel and the activity change
 * together.
 */
export function routeToolEvents(
  { state, setState }: ShellStore,
  {
    workspace,
    latexTasks,
    compiles
  }: {
    workspace: WorkspaceTabStore
    latexTasks: LatexTaskNavigation
    compiles: ReturnType<typeof createCompileFollower>
  },
  native: ShellBridge | undefined
) {
  /** Also runs for conversations that are not visible. */
  function linkDocument(event: ToolEvent, { docType, generated }: Partial<ToolResultEvent> = {}) {
    // An event without a target, or one of a module without documents such as "question", leaves
    // no link.
    const id = targetIDOf(event)
    if (!id || !isWorkspaceModule(event.module)) return
    SessionDocumentRegistry.recordSessionDocument(event.sessionID || state.conversationID, event.module, id, {
      docType: lambrekDocumentType(docType),
      generated: generated === true
    })
  }

  const isWanted = (event: ToolEvent) => isForVisibleConversation(state, event) && !isDismissed(state, event)

  // Both routes give the id of the tab, or nothing if no tab was opened. `showResult` relies on
  // this.
  const openTab = (module: WorkspaceModule, event: ToolEvent, docType?: string) =>
    module === "latex"
      ? latexTasks.open(event)
      : workspace.openTask({ module, targetID: targetIDOf(event), docType: lambrekDocumentType(docType) })

  function showProgress(event: ToolProgressEvent) {
    const { module, title, status, steps } = event
    const activity = { module, title, status, steps }
    if (!opensAsTab(module, native)) return setState({ ...panelForProgress(state, event), activity })
    // A review opens its tab at once. The other modules wait for the first step, so with `steps`
    // still empty only the activity changes.
    if (module === "review" || isConfirmed(event)) openTab(module, event)
    setState({ activity, ...reviewOfTab(event) })
  }

  function showResult(event: ToolResultEvent) {
    const { module, title, summary, knowledge, projectID, jobID, pdfPage, renamedFile } = event
    if (!isWorkspaceModule(module)) {
      // `panelDetail` has to follow the spread, because `panelOf` sets it to null. A result
      // without a summary leaves the panel as it is.
      if (summary) setState({ ...panelForResult(state, event), panelDetail: { title, summary, knowledge } })
      return
    }
    // A result carries no steps of its own, so those of the preceding progress are kept, unless
    // they belong to another module.
    const steps = state.activity?.module === module ? state.activity.steps : []
    const compile = module === "latex" && event.submitted && projectID && jobID ? { projectID, jobID } : undefined
    // The end of a LaTeX task is only reported through its compile job.
    const isUnderWay = event.submitted && (module !== "latex" || compile)
    // A submitted review becomes "submitted". A submitted LaTeX task without a `jobID` becomes
    // "done", since no compile job could report its end later.
    const activity: Activity = { module, title, status: isUnderWay ? "submitted" : "done", steps, compile }
    if (compile) compiles.follow(compile)
    if (!opensAsTab(module, native)) return setState({ ...panelForResult(state, event), activity })

    const tabID = openTab(module, event, event.docType)
    setState({ activity, ...reviewOfTab(event) })
    if (!tabID) return
    // The time serves as a revision that changes even if the same document is reported again.
    workspace.patch(tabID, { revision: Date.now(), jobID, pdfPage, renamedFile })
    if (module !== "latex") void native?.workspaceTabs?.refresh(tabID).catch(logFailure("refresh a tab"))
  }

  listenTo("quorvel:tool-progress", (event) => {
    // Progress links a document only after its first step, whereas a result links it regardless of
    // steps.
    if (isConfirmed(event)) linkDocument(event)
    if (isWanted(event)) batch(() => showProgress(event))
  })
  listenTo("quorvel:tool-result", (event) => {
    // The event is passed twice because the second parameter reads the fields that only results
    // have, `docType` and `generated`.
    linkDocument(event, event)
    if (isWanted(event)) batch(() => showResult(event))
  })
  listenTo("quorvel:tool-end", ({ module }) => {
    if (state.activity?.module === module) setState({ activity: { ...state.activity, status: "done" } })
  })
}

/**
 * A model may have invented the id of a document or a LaTeX project. The service has accepted it once it reports a step.
 */
const isConfirmed = ({ steps }: ToolProgressEvent) => steps.length > 0

/**
 * Writing is identified by its document, so a writing event with only a project has no target.
 */
const targetIDOf = (event: ToolEvent) => (event.module === "writing" ? event.documentID : event.projectID)

/**
 * Missing ids become empty here, so the ids of an earlier review don't survive. `reviewOfPanel`
 * keeps them instead.
 */
const reviewOfTab = ({ module, projectID = "", taskID = "", reviewMonitor = false }: ToolEvent): Change =>
  module === "review" ? { reviewProjectID: projectID, reviewTaskID: taskID, reviewMonitor } : {}

function panelForProgress(state: ShellState, event: ToolProgressEvent): Change {
  const { module, documentID, taskID, reviewMonitor = false } = event
  // The panel also counts as elsewhere if it shows the right module while another one is active.
  // With the panel on "latex" and a running "writing" activity, LaTeX progress gives true. Without
  // a running activity only the panel decides.
  const isElsewhere = state.panel !== module || (runningActivity(state)?.module ?? module) !== module
  return {
    ...panelOf(event, isElsewhere),
    ...(module === "writing" && documentID && { writingDocumentID: documentID }),
    ...(module === "review" && reviewOfPanel(event, reviewMonitor && Boolean(taskID)))
  }
}

function panelForResult(state: ShellState, event: ToolResultEvent): Change {
  const { module, documentID, projectID, reviewMonitor = false } = event
  // Later spreads win. A writing result with project "p" and document "d" first empties
  // `writingDocumentID` and then sets it to "d". With the project alone it stays empty.
  return {
    ...panelOf(event, state.panel !== module),
    ...(module === "question" && { scholarPath: "" }),
    ...(module === "review" && reviewOfPanel(event, reviewMonitor)),
    ...(module === "writing" && projectID && { writingProjectID: projectID, writingDocumentID: "" }),
    ...(module === "writing" && documentID && { writingRevision: state.writingRevision + 1 }),
    ...(documentID && { writingDocumentID: documentID })
  }
}

/**
 * `closePanel` reads the operation id stored here to dismiss the tool call. Without an id it
 * becomes null, so the panel can't be tied to an earlier call.
 */
const panelOf = ({ module, operationID }: ToolEvent, isElsewhere: boolean): Change => ({
  ...revealPatch(isElsewhere),
  panel: module,
  panelOperationID: operationID ?? null,
  panelDetail: null
})

const reviewOfPanel = ({ projectID, taskID }: ToolEvent, reviewMonitor: boolean): Change => ({
  reviewMonitor,
  ...(projectID && { reviewProjectID: projectID }),
  ...(taskID && { reviewTaskID: taskID })
})
