// Holds the state and the actions of the classic layout, for the server in scope when it is mounted.

import { createSignal } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { createFlyout } from "#renderer/layout/classic/flyout.ts"
import { createClassicRoute } from "#renderer/layout/classic/navigation/classic-route.ts"
import { followOpenSession } from "#renderer/layout/classic/navigation/open-session.ts"
import { createProjectNavigation } from "#renderer/layout/classic/navigation/projects.ts"
import { createSessionNavigation } from "#renderer/layout/classic/navigation/sessions.ts"
import { createClassicRecord } from "#renderer/layout/classic/record.ts"
import type { WorkspaceSidebarContext } from "#renderer/layout/classic/sidebar/classic-sidebar-context.ts"
import { createInlineEditorController } from "#renderer/layout/classic/sidebar/inline-editor.tsx"
import { createWorkspaceChanges } from "#renderer/layout/classic/workspace/changes.ts"
import { createWorkspaceList } from "#renderer/layout/classic/workspace/workspace-list.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useSessionRemoval } from "#renderer/state/session/archive.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Derived from the returned object, so a field added there reaches the users of the context
 * without a second declaration.
 */
export type ClassicLayout = ReturnType<typeof createClassicLayout>

export const { provider: ClassicLayoutProvider, use: useClassicLayout } = createSimpleContext({
  name: "ClassicLayout",
  init: createClassicLayout
})

/** A change of a workspace that the user has to confirm. */
export interface WorkspaceQuestion {
  change: "delete" | "reset"
  root: string
  directory: string
}

/**
 * Uses contexts and creates signals, so it has to run inside the providers of the server, the sync
 * and the layout. The provider above calls it as its init.
 */
function createClassicLayout() {
  const sdk = useServerSDK()
  const sync = useServerSync()
  const layout = useLayout()
  const removal = useSessionRemoval()
  // The scope is read once here, so the record stays with that server until the layout is mounted
  // again. The sidebar callbacks below call sdk() and sync() on each use instead.
  const [record, update, ready] = createClassicRecord(sdk().scope)
  // The order from here on follows the dependencies: the route needs the record, the workspaces
  // need the route, and projects, sessions and changes need both the route and the workspaces.
  const route = createClassicRoute(record)
  const workspaces = createWorkspaceList([record, update], route)
  const projects = createProjectNavigation([record, update], route, workspaces)
  const sessions = createSessionNavigation(route, workspaces)
  const changes = createWorkspaceChanges([record, update], route, workspaces)
  const flyout = createFlyout()
  // Holds one question at a time; a new one replaces the last. Undefined means that nothing is
  // being asked.
  const [question, setQuestion] = createSignal<WorkspaceQuestion>()

  /** The context for the parts of the sidebar. */
  const sidebar: WorkspaceSidebarContext = {
    sidebarExpanded: layout.sidebar.opened,
    // True only if both the docked and the mobile sidebar are closed, which leaves the flyout as
    // the place where a panel can show. If either is open, it is false.
    sidebarHovering: () => !layout.sidebar.opened() && !layout.mobileSidebar.opened(),
    clearHoverProjectSoon: flyout.closeSoon,
    navList: sessions.navList,
    prefetchSession: sessions.prefetchSession,
    // Uses the session's own directory, as the list may show sessions of workspaces other than the
    // current one.
    archiveSession: ({ id, directory }: Session) => removal.archive(sync().ensureDirSyncContext(directory), id),
    ...followOpenSession([record, update], route, workspaces, sessions.navList),
    currentDirectory: route.directory,
    editor: createInlineEditorController(),
    workspaceLabel: workspaces.workspaceLabel,
    renameWorkspace: workspaces.setWorkspaceName,
    isBusy: (directory) => sdk().worktrees.busy(directory),
    isExpanded: workspaces.isExpanded,
    setExpanded: workspaces.setExpanded,
    // Only stores the question. Nothing is reset or deleted here; that is left to whoever reads
    // the question and gets the user's answer.
    showResetWorkspaceDialog: (root, directory) => void setQuestion({ change: "reset", root, directory }),
    showDeleteWorkspaceDialog: (root, directory) => void setQuestion({ change: "delete", root, directory })
  }

  return {
    ready,
    route,
    workspaces,
    projects,
    sessions,
    changes,
    flyout,
    sidebar,
    question,
    // Calling the setter without an argument stores undefined, which clears the question.
    closeQuestion: () => void setQuestion(),
    gettingStarted: {
      // A function, so that the record is read inside the caller's tracking scope and the notice
      // disappears as soon as dismiss writes the flag.
      dismissed: () => record.gettingStartedDismissed,
      dismiss: () => update((draft) => (draft.gettingStartedDismissed = true))
    }
  }
}
