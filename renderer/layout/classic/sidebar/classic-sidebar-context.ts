// The context that the classic layout passes to the parts of its sidebar, which keep no state of their own.

import type { Accessor } from "solid-js"
import type { Session } from "#common/records/session.ts"
import type { InlineEditorController } from "#renderer/layout/classic/sidebar/inline-editor.tsx"

/** Used by every listed session. */
export interface SessionListContext {
  /** Whether the panel is open beside the rail. False for a flyout. */
  sidebarExpanded: Accessor<boolean>
  clearHoverProjectSoon: () => void
  /** The sessions that the commands for the next and the previous one step through. */
  navList: Accessor<readonly Session[]>
  prefetchSession: (session: Session, priority?: "low" | "high") => void
  archiveSession: (session: Session) => Promise<void>
}

export interface LocalWorkspaceContext extends SessionListContext {
  setScrollContainerRef: (element: HTMLElement, mobile: boolean) => void
}

/** Workspaces are identified by their directory, the local one by the project's root. */
export interface WorkspaceSidebarContext extends LocalWorkspaceContext {
  /** Whether the panel is a flyout over the page. */
  sidebarHovering: Accessor<boolean>
  currentDirectory: Accessor<string | undefined>
  editor: InlineEditorController
  workspaceLabel: (directory: string, branch: string | undefined, projectID: string | undefined) => string
  renameWorkspace: (directory: string, name: string, projectID?: string, branch?: string) => void
  isBusy: (directory: string) => boolean
  isExpanded: (directory: string) => boolean
  setExpanded: (directory: string, expanded: boolean) => void
  showResetWorkspaceDialog: (root: string, directory: string) => void
  showDeleteWorkspaceDialog: (root: string, directory: string) => void
}
