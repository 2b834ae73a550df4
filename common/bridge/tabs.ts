// The tabs whose pages are the writing and the review product's own. The main process lays them over this page.

import type { PageBounds } from "#common/bridge/occlusion.ts"
import { event, request } from "#common/bridge/row.ts"

/** The modules whose documents open as tabs. */
export type WorkspaceModule = "writing" | "latex" | "review"

export interface NativeTab extends Partial<NativeTabState> {
  id: string
  /** A LaTeX project has no native page, and is refused. */
  module: WorkspaceModule
}

export interface NativeTabState {
  /** The document or project. Without it, the product's home. */
  targetID: string | undefined
  title: string | undefined
  /** The page holds unsaved changes. */
  dirty: boolean
  loading: boolean
  failed: boolean
}

/** Carries one of its optional members. */
export interface WorkspaceTabEvent {
  tabID: string
  patch?: Partial<NativeTabState>
  /** The page asks for another target of its product, in a tab of its own. */
  open?: { module: WorkspaceModule; targetID: string; title?: string }
  /** Waits for `completeSelection`. */
  selectionInput?: { requestID: string; input: WritingSelectionRequest }
}

/** What the user wants done with the text that she has selected in a writing page. */
export interface WritingSelectionRequest {
  /** Her instruction. */
  action: string
  context: {
    documentID: string
    updatedAt?: string | undefined
    blocks: readonly WritingSelectionBlock[]
    /** The selected texts of all blocks, a line each. */
    selection: string
  }
}

interface WritingSelectionBlock {
  block_id: string
  /** In code points of the block's text. */
  char_start: number
  char_end: number
  block_text: string
  selected_text: string
}

/** For the controls that the desktop adds to a writing page. */
export interface SidebarLabels extends Record<"title" | "expand" | "collapse" | "back", string> {
  /** Of the editor's toolbar. */
  tools?: string
}

export interface TabLabels extends SidebarLabels {
  /** Shown beside a selection that could not be handed to the conversation. */
  inputFailed: string
}

export const TABS_REQUESTS = {
  /**
   * Answers whether the page lies over the bounds now. It doesn't when something else was shown meanwhile. Rejects with
   * "Login required" when nobody is signed in.
   */
  "quorvel.workspaceTabs.open":
    request<(tab: NativeTab, bounds: PageBounds, labels: TabLabels) => boolean>("workspace-tabs-open"),
  /** As `open`, for a page that is there. For a tab without one, this only clears the region. */
  "quorvel.workspaceTabs.activate": request<(id: string, bounds: PageBounds) => boolean>("workspace-tabs-activate"),
  "quorvel.workspaceTabs.resize": request<(id: string, bounds: PageBounds) => void>("workspace-tabs-resize"),
  /** Hides the tabs' pages, and nothing else. */
  "quorvel.workspaceTabs.hide": request<() => void>("workspace-tabs-hide"),
  /** A writing page fetches its document's changes; any other page is loaded again, unless it holds unsaved changes. */
  "quorvel.workspaceTabs.refresh": request<(id: string) => void>("workspace-tabs-refresh"),
  /** Has the page save first, unless `discard` is set. True when the page is gone. */
  "quorvel.workspaceTabs.close": request<(id: string, discard: boolean) => boolean>("workspace-tabs-close"),
  /** Ends a `close` that still waits for the page to save. */
  "quorvel.workspaceTabs.keep": request<(id: string) => void>("workspace-tabs-keep"),
  "quorvel.workspaceTabs.completeSelection": request<(requestID: string, accepted: boolean) => void>(
    "workspace-tabs-selection-complete"
  )
}

export const TABS_EVENTS = {
  "quorvel.workspaceTabs.subscribe": event<WorkspaceTabEvent>("workspace-tabs-state")
}
