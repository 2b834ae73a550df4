// Tabs with pages of the writing and review products. The main process shows these pages over the app's own page.

import type { PageBounds } from "#common/bridge/occlusion.ts"
import { event, request } from "#common/bridge/row.ts"

/** The modules whose documents open as tabs. */
export type WorkspaceModule = "writing" | "latex" | "review"

export interface NativeTab extends Partial<NativeTabState> {
  id: string
  /** LaTeX projects have no native page, so "latex" is refused. */
  module: WorkspaceModule
}

export interface NativeTabState {
  /** The id of the document or project. Without one, the tab shows the start page of the product. */
  targetID: string | undefined
  title: string | undefined
  /** Whether the page has unsaved changes. */
  dirty: boolean
  loading: boolean
  failed: boolean
}

/** Contains one of the optional members. */
export interface WorkspaceTabEvent {
  tabID: string
  patch?: Partial<NativeTabState>
  /** The page wants to open another document or project of its product in a new tab. */
  open?: { module: WorkspaceModule; targetID: string; title?: string }
  /** The page waits for `completeSelection`. */
  selectionInput?: { requestID: string; input: WritingSelectionRequest }
}

/** An instruction of the user for text that is selected in a writing page. */
export interface WritingSelectionRequest {
  /** The instruction. */
  action: string
  context: {
    documentID: string
    updatedAt?: string | undefined
    blocks: readonly WritingSelectionBlock[]
    /** The selected texts of all blocks, one per line. */
    selection: string
  }
}

interface WritingSelectionBlock {
  block_id: string
  /** Offsets in the text of the block, in code points. */
  char_start: number
  char_end: number
  block_text: string
  selected_text: string
}

/** Labels of the controls that the desktop adds to a writing page. */
export interface SidebarLabels extends Record<"title" | "expand" | "collapse" | "back", string> {
  /** The label of the editor's toolbar. */
  tools?: string
}

export interface TabLabels extends SidebarLabels {
  /** Shown beside a selection that could not be sent to the conversation. */
  inputFailed: string
}

export const TABS_REQUESTS = {
  /**
   * Returns whether the page is shown in the bounds now. It isn't if something else was opened in the meantime. Rejects
   * with "Login required" if no user is signed in.
   */
  "quorvel.workspaceTabs.open":
    request<(tab: NativeTab, bounds: PageBounds, labels: TabLabels) => boolean>("workspace-tabs-open"),
  /** Like `open`, for a page that is already loaded. For a tab without a page, this only clears the region. */
  "quorvel.workspaceTabs.activate": request<(id: string, bounds: PageBounds) => boolean>("workspace-tabs-activate"),
  "quorvel.workspaceTabs.resize": request<(id: string, bounds: PageBounds) => void>("workspace-tabs-resize"),
  /** Hides only the pages of tabs. */
  "quorvel.workspaceTabs.hide": request<() => void>("workspace-tabs-hide"),
  /** A writing page loads the changes of its document. Any other page is reloaded, unless it has unsaved changes. */
  "quorvel.workspaceTabs.refresh": request<(id: string) => void>("workspace-tabs-refresh"),
  /** The page saves first, unless `discard` is set. Returns true if the page was closed. */
  "quorvel.workspaceTabs.close": request<(id: string, discard: boolean) => boolean>("workspace-tabs-close"),
  /** Cancels a `close` that still waits for the page to save. */
  "quorvel.workspaceTabs.keep": request<(id: string) => void>("workspace-tabs-keep"),
  "quorvel.workspaceTabs.completeSelection": request<(requestID: string, accepted: boolean) => void>(
    "workspace-tabs-selection-complete"
  )
}

export const TABS_EVENTS = {
  "quorvel.workspaceTabs.subscribe": event<WorkspaceTabEvent>("workspace-tabs-state")
}
