// Switches the workbench to the conversation that is shown, with all its state in one step.

import { batch, createComputed, createMemo, createSignal, on, onCleanup, onMount } from "solid-js"
import { adoptBrowser } from "#renderer/browser/browser-memory.ts"
import { snapshot } from "#renderer/kit/state.ts"
import type { CreatedSession, FolderElsewhere, ShownConversation } from "#renderer/platform/event/session.ts"
import { listenTo, sendEvent } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { draftSessionDocumentKey } from "#renderer/session/documents/document.ts"
import { SessionDocumentRegistry } from "#renderer/session/documents/registry.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import { createSessionScopeQueue } from "#renderer/workbench/shell/conversation/queue.ts"
import { createConversationMemory } from "#renderer/workbench/shell/conversation/stored-panels.ts"
import { isWorkspaceModule } from "#renderer/workbench/shell/modules.ts"
import { opensAsTab } from "#renderer/workbench/shell/shell-actions.ts"
import { accountKey, conversationScope } from "#renderer/workbench/shell/state/account.ts"
import {
  NEW_CONVERSATION,
  newBrowserDraftID,
  type ShellState,
  type ShellStore
} from "#renderer/workbench/shell/state/shell-state.ts"
import type { WorkspaceTabStore } from "#renderer/workbench/tabs/workspace-tab-store.ts"

/** A new session, and the scope of the draft that it was created from. */
type DraftSession = CreatedSession & { draftScope: string }

/** Returns where the folder of the shown conversation is, if it isn't one of this computer. */
export function followConversation(store: ShellStore, workspace: WorkspaceTabStore, native: ShellBridge | undefined) {
  const { state, setState } = store
  const panels = createSessionPanels(store)
  const memory = createConversationMemory(state, workspace)
  // Not in the store, whose state is copied, which is impossible for functions.
  const [elsewhere, setElsewhere] = createSignal<FolderElsewhere>()
  /** The session that the visible draft has become, until its page is shown. */
  let createdSession: DraftSession | undefined

  const shownScope = () =>
    conversationScope(state, {
      id: state.conversationID,
      directory: state.projectDirectory,
      draftID: state.conversationDraftID
    })

  function switchConversation(shown: ShownConversation) {
    const { id = "", draftID = "", serverURL = "" } = shown
    const directory = shown.directory ?? (createdSession?.id === id ? createdSession.directory : "")
    // This event comes from the draft's page, which closes before the session's page opens.
    if (createdSession && !id && !directory && !draftID) return
    const isSame = id === state.conversationID && draftID === state.conversationDraftID
    if (isSame && directory === state.projectDirectory && serverURL === state.conversationServerURL)
      return void setElsewhere(shown.elsewhere)

    batch(() => {
      setElsewhere(shown.elsewhere)
      setState({
        conversationID: id,
        conversationDraftID: draftID,
        conversationServerURL: serverURL,
        projectDirectory: directory,
        ...(!id && { browserDraftID: draftSessionDocumentKey(draftID) ?? newBrowserDraftID() })
      })
      if (createdSession && createdSession.draftScope !== shownScope()) {
        adoptDraft(createdSession)
        createdSession = undefined
      }
      enterShownScope()
    })
    if (!directory) return
    const downloads = shown.elsewhere ? (shown.elsewhere.localPath ?? "") : directory
    void native?.browser?.setDownloadPath(downloads).catch(logFailure("set the folder for downloads"))
  }

  function enterShownScope() {
    const scope = shownScope()
    const remembered = panels.isKnown(scope) ? undefined : memory.read(scope)
    panels.switchTo(scope, remembered?.panels)
    workspace.switchScope(scope)
    if (remembered) workspace.restore(remembered.tabs)
    // Its document may have been closed or deleted in the meantime, which would leave the panel empty.
    const { panel, panelDetail } = state
    if (!isWorkspaceModule(panel) || !opensAsTab(panel, native) || panelDetail) return
    if (workspace.activeTab()?.module !== panel) workspace.ensureActiveTab()
  }

  function adoptDraft({ id, draftID, draftScope }: DraftSession) {
    const scope = conversationScope(state, { id })
    const draftKey = draftSessionDocumentKey(draftID)
    if (draftKey) SessionDocumentRegistry.adoptSessionDocuments(draftKey, id)
    memory.adopt(draftScope, scope)
    panels.adopt(draftScope, scope)
    workspace.adoptScope(draftScope, scope)
  }

  // The agent needs the draft's documents from its first step on, so they are handed over before the prompt is sent.
  listenTo("quorvel:session-prepare", ({ id, draftID, register }) => {
    const from = id ? undefined : draftSessionDocumentKey(draftID)
    if (!from) return
    register(async (to) => {
      const hasProject = SessionDocumentRegistry.sessionDocuments(from).some(({ module }) => module === "writing")
      SessionDocumentRegistry.adoptSessionDocuments(from, to)
      const adoption = native?.word
        ?.execute({ op: "adoptSessionProject", from, to })
        .catch(logFailure("move a draft's writing project"))
      // Takes ten seconds to fail if the sign-in service is unavailable, so drafts without a project don't wait.
      if (hasProject) await adoption
    })
  })

  // Keeps the research browser's tabs and sign-ins, which would otherwise be closed together with the draft.
  listenTo("quorvel:session-prepare", ({ id, draftID, register }) => {
    if (id) return
    const draft = draftSessionDocumentKey(draftID) ?? state.browserDraftID
    register(async (session) => adoptBrowser(draft, session))
  })

  listenTo("quorvel:session-created", (session) => {
    // The draft's id is compared first, because a session in a new worktree has another directory than its draft.
    const isOfShownDirectory = !state.conversationID && session.directory === state.projectDirectory
    const draftID = session.draftID ?? (isOfShownDirectory ? state.conversationDraftID : undefined)
    const draftScope = conversationScope(state, { directory: session.directory, draftID })
    if (draftScope === shownScope()) createdSession = { ...session, draftID, draftScope }
    else adoptDraft({ ...session, draftID, draftScope })
  })

  const queue = createSessionScopeQueue(switchConversation)
  listenTo("quorvel:session-changed", queue.push)
  onCleanup(queue.dispose)
  onMount(() => sendEvent("quorvel:session-scope-request"))

  // Also runs when the account becomes known, because the conversation may have been announced before.
  const account = createMemo(() => accountKey(state))
  createComputed(on(account, startOver, { defer: true }))

  function startOver() {
    createdSession = undefined
    panels.clear()
    workspace.clear()
    setState({ page: "code" })
    enterShownScope()
  }

  return elsewhere
}

/** Stores the panel state of the conversations that are not visible. */
function createSessionPanels({ state, setState }: ShellStore) {
  const panelStates = new Map<string, Partial<ShellState>>()
  let current = ""

  /** False for a conversation that this page has not shown yet. */
  const isKnown = (scope: string) => scope === current || panelStates.has(scope)

  /** `initialState` is for an unknown conversation. */
  function switchTo(scope: string, initialState: Partial<ShellState> = {}) {
    if (scope === current) return
    const conversationFields = Object.entries(snapshot(state)).filter(([field]) => field in NEW_CONVERSATION)
    panelStates.set(current, Object.fromEntries(conversationFields))
    current = scope
    setState({ ...NEW_CONVERSATION, ...(panelStates.get(scope) ?? initialState) })
  }

  /** Gives a draft's panels to its session. If the draft is visible, they stay as they are. */
  function adopt(from: string, to: string) {
    const panels = panelStates.get(from)
    panelStates.delete(from)
    if (from === current) current = to
    else if (panels) panelStates.set(to, panels)
  }

  function clear() {
    panelStates.clear()
    current = ""
    setState({ ...NEW_CONVERSATION, keepsKnowledge: false })
  }

  return { isKnown, switchTo, adopt, clear }
}
