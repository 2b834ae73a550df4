// Creates the stores of the workbench and connects them.

import { createComputed, createMemo, on, onCleanup, onMount } from "solid-js"
import { createKnowledgeScope } from "#renderer/knowledge/scope/scope.ts"
import { setWindowAccount } from "#renderer/latex/account.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { createImmersiveController } from "#renderer/workbench/immersive/immersive-controller.ts"
import { createCompileFollower } from "#renderer/workbench/latex/compile.ts"
import { createLatexProjectDeletion } from "#renderer/workbench/latex/deletion.ts"
import { registerLatexSessionSync } from "#renderer/workbench/latex/selection.ts"
import { createLatexTaskNavigation } from "#renderer/workbench/latex/task-navigation.ts"
import { manageKeyboardFocus } from "#renderer/workbench/overlay/keyboard.ts"
import { createNativePreview } from "#renderer/workbench/overlay/preview.ts"
import { observeNativeOverlays } from "#renderer/workbench/overlay/watch.ts"
import type { ShellBridge, WorkbenchBridge } from "#renderer/workbench/shell/bridge.ts"
import { followConversation } from "#renderer/workbench/shell/conversation/follow.ts"
import { createConversationNavigation } from "#renderer/workbench/shell/conversation/navigation.ts"
import { claimBrowserRequests, registerWritingChatInput } from "#renderer/workbench/shell/events/requests.ts"
import { monitorShellReview } from "#renderer/workbench/shell/events/review.ts"
import { registerInterjections, routeScholarPages } from "#renderer/workbench/shell/events/scholar.ts"
import { routeToolEvents } from "#renderer/workbench/shell/events/tools.ts"
import { isWorkspaceModule, type WorkspaceModule } from "#renderer/workbench/shell/modules.ts"
import { createDockActions, createPanelActions, opensAsTab } from "#renderer/workbench/shell/shell-actions.ts"
import { createSignIn } from "#renderer/workbench/shell/sign-in.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"
import {
  createShellState,
  revealPatch,
  runningActivity,
  type ShellStore
} from "#renderer/workbench/shell/state/shell-state.ts"
import { createWorkspaceTabs, type WorkspaceTabStore } from "#renderer/workbench/tabs/workspace-tab-store.ts"

/**
 * Naming the bridge type keeps the full `WorkbenchBridge` on `native`. Otherwise the type would
 * fall back to the narrower `ShellBridge`.
 */
export type Shell = ReturnType<typeof createShellController<WorkbenchBridge>>

/** Without a bridge, as in a plain browser, there is no account and there are no native views. */
export function createShellController<Bridge extends ShellBridge>(native: Bridge | undefined) {
  const language = useLanguage()
  const store = createShellState(native)
  const { state } = store
  const account = createMemo(() => accountKey(state))
  // This runs at once, so the window's account is set before the parts below are created, and
  // again only when the key changes.
  createComputed(() => setWindowAccount(account()))
  const signIn = createSignIn(store, native)
  // The callback reads `workspace`, which is declared below, so it must not be called while the
  // navigation is being created. A document panel that opens as a tab passes only if the active
  // tab has its module.
  const navigation = createConversationNavigation(
    store,
    (panel) => !isWorkspaceModule(panel) || !opensAsTab(panel, native) || workspace.activeTab()?.module === panel
  )

  // The tabs and the panel actions need each other. The callbacks defer the access to `actions`,
  // which would throw if it happened before the declaration below.
  const workspace: WorkspaceTabStore = createWorkspaceTabs(
    native,
    (module) => revealTab(store, module),
    (filter) => actions.openDocuments(filter)
  )
  // `openProject` is kept out of the shell that is returned. Only the event "quorvel:open-project"
  // calls it.
  const { openProject, ...actions } = createPanelActions({
    store,
    workspace,
    native,
    ensureSignedIn: signIn.ensureSignedIn,
    cancelNavigation: navigation.cancel
  })
  const latexTasks = createLatexTaskNavigation({
    workspace,
    scope: () => workspace.state.scope,
    // A result in `panelDetail` covers the document, so a document doesn't count as visible then.
    visible: () => isWorkspaceModule(state.panel) && !state.panelDetail
  })
  // Tasks kept for one account must not carry over to the next. This also runs once at creation.
  createComputed(on(account, latexTasks.clear))

  const knowledge = createKnowledgeScope(native?.resources, account)
  // The name of the local library depends on the user's language.
  createComputed(on(() => language.t("desktop.local.library"), knowledge.load, { defer: true }))

  const elsewhere = followConversation(store, workspace, native)
  registerLatexSessionSync({ state, native, t: language.t })
  // One follower is shared: the tool events hand it compile jobs, and `running` below asks it
  // whether they still run.
  const compiles = createCompileFollower(state, native)
  routeToolEvents(store, { workspace, latexTasks, compiles }, native)
  routeScholarPages(store, native)
  registerInterjections(store, native, language.t)
  // `showPanel` leaves the keyboard focus where it is, unlike `openBrowser`.
  claimBrowserRequests(state, native, () => actions.showPanel("browser"))
  listenTo("quorvel:open-project", openProject)
  // A draft has an empty id, which is passed on as undefined.
  onCleanup(registerWritingChatInput(native, () => state.conversationID || undefined))
  // A review without a tab has no view to refresh.
  monitorShellReview(store, native, (targetID) => {
    const tab = workspace.find({ module: "review", targetID })
    if (tab) void native?.workspaceTabs?.refresh(tab.id).catch(logFailure("refresh the review's tab"))
  })

  // These functions are called detached from the bridge, so they must not rely on `this`.
  const { occlude, focusView, subscribeKeyboard } = native ?? {}
  if (occlude) {
    const preview = createNativePreview({ occlude })
    onMount(() => {
      // Keyboard handling needs both functions. If one is missing, `keyboard` is undefined and the
      // covering of native views still works.
      const keyboard = focusView && subscribeKeyboard && manageKeyboardFocus({ focusView, subscribeKeyboard })
      const stop = observeNativeOverlays((isCovered) => {
        void preview(isCovered)
        keyboard?.setCovered(isCovered)
      })
      // The observer lives as long as the owner of the controller. Without this it would keep
      // reporting after the page is gone.
      onCleanup(() => {
        stop()
        keyboard?.stop()
      })
    })
  }

  return {
    ...store,
    ...signIn,
    ...actions,
    ...createDockActions(store),
    native,
    language,
    workspace,
    elsewhere,
    immersive: createImmersiveController(store, workspace, actions.hidePanel),
    knowledge,
    deletion: createLatexProjectDeletion({
      bridge: native,
      // The account is read at the time of the call, because it can change while the shell exists.
      accountID: () => state.account?.userID,
      backend: () => state.account?.backend,
      tabs: workspace
    }),
    running() {
      const activity = runningActivity(state)
      // The stored status of a LaTeX task can still be "submitted" after its job has ended, so the
      // follower decides. An activity without a compile job is returned as it is.
      return activity?.compile && !compiles.isRunning(activity.compile) ? null : activity
    },
    showConversation: navigation.show
  }
}

/** When the last document closes, the panel stays open if it has another tab to show. */
function revealTab({ state, setState }: ShellStore, module: WorkspaceModule | null) {
  // Going from one document module to another isn't a reveal: with "writing" shown, opening
  // "latex" passes false to `revealPatch`. If a utility panel is in front when the last document
  // closes, nothing changes.
  const showsDocuments = isWorkspaceModule(state.panel)
  if (module) setState({ ...revealPatch(!showsDocuments), panel: module, panelDetail: null })
  else if (showsDocuments)
    setState({ ...revealPatch(true), panel: state.utilityTabs.at(-1) ?? null, panelDetail: null })
}
