// The workbench around the application, and the components that it contains.

import { lazy, type ParentProps, Show } from "solid-js"
import { usePlatform } from "#renderer/platform/platform.ts"
import { SessionSlotsProvider } from "#renderer/session/slots.ts"
import { ManagedWorkspacesProvider } from "#renderer/state/project/managed-workspaces.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { TerminalProvider } from "#renderer/terminal/terminal.ts"
import { ShellAccount } from "#renderer/workbench/account/account-menu.tsx"
import { AccountProvider } from "#renderer/workbench/account/provider.tsx"
import { ApprovalProvider } from "#renderer/workbench/approval/provider.tsx"
import type { WorkbenchBodies } from "#renderer/workbench/bodies.ts"
import { ManuscriptReviews } from "#renderer/workbench/documents/reviews.tsx"
import { SessionFilesProvider } from "#renderer/workbench/files/activity/announce.tsx"
import { KnowledgeProvider } from "#renderer/workbench/knowledge-provider.tsx"
import { LatexTabsProvider } from "#renderer/workbench/latex/provider.tsx"
import { ShellProvider } from "#renderer/workbench/shell/shell-context.ts"
import { SessionToolsProvider } from "#renderer/workbench/tool/provider.tsx"
import { QuorvelWorkspace } from "#renderer/workbench/workspace.tsx"

const ShellLogin = lazy(() => import("#renderer/workbench/welcome/login.tsx"))
const TerminalPanel = lazy(() => import("#renderer/terminal/panel/terminal-panel.tsx"))
const bodies: WorkbenchBodies = {
  files: lazy(() => import("#renderer/workbench/files/body.tsx")),
  documents: lazy(() => import("#renderer/workbench/documents/documents-body.tsx")),
  knowledge: lazy(() => import("#renderer/workbench/knowledge-body.tsx")),
  browser: lazy(() => import("#renderer/workbench/browser-body.tsx")),
  latex: {
    Canvas: lazy(() => import("#renderer/workbench/latex/canvas.tsx")),
    Home: lazy(() => import("#renderer/workbench/documents/latex-tab.tsx")),
    Provider: LatexTabsProvider
  },
  manuscriptReview: {
    Tab: lazy(() => import("#renderer/documents/review/manuscript-review-tab.tsx")),
    Provider: ManuscriptReviews
  }
}

export const Workbench = (props: ParentProps) => (
  <ShellProvider bridge={usePlatform().quorvel}>
    <AccountProvider>
      <ApprovalProvider>
        <KnowledgeProvider>
          <QuorvelWorkspace bodies={bodies} account={ShellAccount} entry={ShellLogin}>
            <ManagedFolders>
              <SessionSlotsProvider workspaceProvider={WorkspaceProviders} terminal={TerminalPanel}>
                {props.children}
              </SessionSlotsProvider>
            </ManagedFolders>
          </QuorvelWorkspace>
        </KnowledgeProvider>
      </ApprovalProvider>
    </AccountProvider>
  </ShellProvider>
)

/** The desktop application creates a folder for each conversation without a project. */
function ManagedFolders(props: ParentProps) {
  const sidebar = useShellSidebar()
  return (
    <Show when={usePlatform().quorvel?.managedWorkspace} keyed fallback={props.children}>
      {({ inspect, ensure }) => (
        <ManagedWorkspacesProvider
          identity={sidebar?.identity() ?? ""}
          authorized={sidebar?.authorized() ?? false}
          inspect={inspect}
          ensure={ensure}
        >
          {props.children}
        </ManagedWorkspacesProvider>
      )}
    </Show>
  )
}

const WorkspaceProviders = (props: ParentProps) => (
  <TerminalProvider>
    <SessionFilesProvider>
      <SessionToolsProvider>{props.children}</SessionToolsProvider>
    </SessionFilesProvider>
  </TerminalProvider>
)
