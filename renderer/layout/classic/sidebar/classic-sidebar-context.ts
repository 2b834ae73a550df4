// What the classic layout lends to the parts of its sidebar. It owns all state; they only show it and call back.

import type { Accessor } from "solid-js"
import type { Session } from "#common/session.ts"
import type { InlineEditorController } from "#renderer/layout/classic/sidebar/inline-editor.tsx"

/** What every listed session needs. */
export interface SessionListContext {
  /** Whether the panel is open beside the rail; as a flyout it is not. */
  sidebarExpanded: Accessor<boolean>
  clearHoverProjectSoon: () => void
  /** The sessions that the commands for the next and the previous one go through. */
  navList: Accessor<readonly Session[]>
  prefetchSession: (session: Session, priority?: "low" | "high") => void
  archiveSession: (session: Session) => Promise<void>
}

export interface LocalWorkspaceContext extends SessionListContext {
  setScrollContainerRef: (element: HTMLElement, mobile: boolean) => void
}

/** Directories stand for workspaces, and the project's root for its local one. */
export interface WorkspaceSidebarContext extends LocalWorkspaceContext {
  /** The panel is a flyout over the page. */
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
