// The state of the workbench, combined from its parts.

import { createEffect, untrack } from "solid-js"
import { createState, snapshot } from "#renderer/kit/state.ts"
import type { KnowledgeResults, ToolSummary } from "#renderer/platform/event/tool.ts"
import {
  type DocumentFilter,
  type FileFilter,
  isUtilityPanel,
  type Panel,
  type UtilityPanel,
  type WorkspaceModule
} from "#renderer/workbench/shell/modules.ts"
import { type AccountState, initialAccount } from "#renderer/workbench/shell/state/account.ts"
import {
  dockDefault,
  type LayoutState,
  PLAIN_DOCK,
  storedDockWidth,
  storedKnowledgeWidth,
  writePreferences
} from "#renderer/workbench/shell/state/layout.ts"

export interface ShellState
  extends AccountState, ConversationState, PanelsState, ScholarState, ActivityState, LayoutState {
  /** Only one message to a roundtable is sent at a time, across all conversations. */
  scholarSending: boolean
  /** Keeps the knowledge panel mounted while a conversation without its tab is visible. */
  keepsKnowledge: boolean
}

export interface ShellStore {
  state: Readonly<ShellState>
  /** Updates the given fields in one change. */
  setState(change: Partial<ShellState>): void
}

export function createShellState(bridge: object | undefined): ShellStore {
  const [state, update] = createState<ShellState>({
    ...initialAccount(bridge !== undefined),
    ...initialConversation(),
    ...NEW_CONVERSATION,
    page: "code",
    dock: dockDefault,
    knowledgeWidth: storedKnowledgeWidth(),
    scholarSending: false,
    keepsKnowledge: false
  })
  createEffect(() => writePreferences(state))

  function setState(change: Partial<ShellState>) {
    const fields = snapshot({ ...untrack(() => changesForPanel(state, change)), ...change })
    update((draft) => Object.assign(draft, fields))
  }

  return { state, setState }
}

/** Adds the tab and the stored dock width of a panel that is being opened. */
function changesForPanel(state: ShellState, { panel }: Partial<ShellState>): Partial<ShellState> {
  if (!panel || panel === state.panel) return {}
  const needsTab = isUtilityPanel(panel) && !state.utilityTabs.includes(panel)
  return {
    dock: storedDockWidth(panel),
    ...(panel === "documents" && { beneathDocuments: state.panel }),
    ...(panel === "knowledge" && { keepsKnowledge: true }),
    ...(needsTab && { utilityTabs: [...state.utilityTabs, panel] })
  }
}

/** The panels beside a conversation. */
interface PanelsState {
  panel: Panel | null
  /** The panel that was open before the documents home. It is shown again when the home closes. */
  beneathDocuments: Panel | null
  /** A tool's result that replaces the panel's own content. */
  panelDetail: PanelDetail | null
  utilityTabs: readonly UtilityPanel[]
  documentFilter: DocumentFilter
  fileFilter: FileFilter
  /** The path of the file that is open in the files panel. */
  openFile: string
  /** The id of the tool call that opened the panel. */
  panelOperationID: string | null
  /** Tool calls whose panel the user has closed. They can't open it again. */
  dismissedPanels: readonly string[]
  browserURL: string
  /** The chat product's page for a knowledge source. */
  sourcePath: string

  // The content of the writing panel, used if documents can't be tabs. Increasing the revision reloads the page.
  writingDocumentID: string
  writingProjectID: string
  writingRevision: number
}

interface PanelDetail {
  title: string
  summary: ToolSummary
  knowledge?: KnowledgeResults | undefined
}

const NO_PANELS: PanelsState = {
  panel: null,
  beneathDocuments: null,
  panelDetail: null,
  utilityTabs: [],
  documentFilter: "all",
  fileFilter: "all",
  openFile: "",
  panelOperationID: null,
  dismissedPanels: [],
  browserURL: "",
  sourcePath: "",
  writingDocumentID: "",
  writingProjectID: "",
  writingRevision: 0
}

export const isDismissed = (state: PanelsState, { operationID }: { operationID?: string | undefined }) =>
  operationID !== undefined && state.dismissedPanels.includes(operationID)

/** A panel that was hidden is shown with the conversation beside it. A visible panel keeps the layout. */
export const revealPatch = (isNeeded: boolean) => ({ page: "code", ...(isNeeded && { dockCollapsed: false }) }) as const

/** The latest activity of the app's own tools in a conversation. */
interface ActivityState {
  activity: Activity | null
  reviewProjectID: string
  reviewTaskID: string
  /** Whether the review task is polled until it ends. */
  reviewMonitor: boolean
}

export interface Activity {
  module: WorkspaceModule
  title: string
  /** "submitted" means that the tool has returned, but its task is still running in the cloud. */
  status: "pending" | "running" | "submitted" | "done"
  steps: readonly string[]
  /** The compile job that a "submitted" LaTeX tool has started. */
  compile?: { projectID: string; jobID: string } | undefined
}

const NO_ACTIVITY: ActivityState = {
  activity: null,
  reviewProjectID: "",
  reviewTaskID: "",
  reviewMonitor: false
}

export const runningActivity = ({ activity }: ActivityState) => (activity?.status === "done" ? null : activity)

/** The page with the scholars' profiles, which the panel shows by default. */
export const SCHOLAR_PATH = "/scholar"

/** The scholar panel and its roundtable. */
interface ScholarState {
  /** The chat product's page that the panel shows. */
  scholarPath: string
  /** The conversation's id in the chat product. */
  scholarConversationID: string
  /** The session whose tool has started that conversation. */
  scholarSessionID: string
  /** Whether the roundtable is running and accepts messages. */
  scholarRunning: boolean
  scholarInterjection: string
  scholarInterjectionStatus: string
}

const NO_SCHOLAR: ScholarState = {
  scholarPath: "",
  scholarConversationID: "",
  scholarSessionID: "",
  scholarRunning: false,
  scholarInterjection: "",
  scholarInterjectionStatus: ""
}

/** Identifies the visible conversation. */
interface ConversationState {
  /** Empty for a draft. */
  conversationID: string
  conversationDraftID: string
  conversationServerURL: string
  projectDirectory: string
  /** Identifies a conversation without a session in the research browser. */
  browserDraftID: string
}

const initialConversation = (): ConversationState => ({
  conversationID: "",
  conversationDraftID: "",
  conversationServerURL: "",
  projectDirectory: "",
  browserDraftID: newBrowserDraftID()
})

export const newBrowserDraftID = () => `draft-${crypto.randomUUID()}`

/** An event without a session id is for the visible conversation. */
export const isForVisibleConversation = (state: ConversationState, { sessionID }: { sessionID?: string | undefined }) =>
  !sessionID || sessionID === state.conversationID

/** The initial values of all fields that each conversation has for itself. */
export const NEW_CONVERSATION = { ...NO_PANELS, ...NO_SCHOLAR, ...NO_ACTIVITY, ...PLAIN_DOCK }
