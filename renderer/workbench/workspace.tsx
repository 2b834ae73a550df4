// The root of the workbench, which contains the whole application. It is outside of the server's contexts, so that an
// editor with unsaved text survives a change of server.

import { type Component, createEffect, createMemo, type ParentProps, Show, untrack } from "solid-js"
import { Dynamic } from "solid-js/web"
import { SidebarProvider } from "#renderer/kit/panel/sidebar/sidebar-state.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { ShellSidebarProvider } from "#renderer/state/shell-sidebar.ts"
import { BodiesProvider, describeBodies, type WorkbenchBodies } from "#renderer/workbench/bodies.ts"
import { ShellWorkspace } from "#renderer/workbench/frame/layout.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { createShellSidebar } from "#renderer/workbench/sidebar/shell.ts"
import { ShellSidebar } from "#renderer/workbench/sidebar/workbench-sidebar.tsx"
import "./workspace.css"

interface WorkspaceProps extends ParentProps {
  bodies: WorkbenchBodies
  /** Shown in the sidebar's footer. */
  account?: Component
  /** Covers the window until somebody is signed in. */
  entry?: Component
}

export function QuorvelWorkspace(props: WorkspaceProps) {
  const shell = useShell()
  const platform = usePlatform()
  const bodies = untrack(() => describeBodies(props.bodies, shell.native, () => platform.webProducts === true))
  const sidebar = createShellSidebar(shell, () => bodies.hasPanel("documents"))
  // The pages start before the account is known, because nearly every start is a signed-in one.
  const isSignedOut = () => Boolean(props.entry) && shell.state.ready && !sidebar.authorized()
  const isCovered = () => Boolean(props.entry) && shell.state.ready && shell.state.login
  const isAnswering = createMemo<boolean | undefined>((before) => {
    if (isSignedOut()) return false
    // What this page has seen to end has ended, even if it doesn't know of all conversations.
    return sidebar.actions().isAnswering?.() ?? (before === undefined ? undefined : false)
  })
  createEffect(() => {
    const isRunning = isAnswering()
    if (isRunning !== undefined) void platform.setAnswering?.(isRunning).catch(logFailure("report a running answer"))
  })

  return (
    <BodiesProvider value={bodies}>
      <ShellSidebarProvider value={sidebar}>
        <SidebarProvider value={sidebar.ui}>
          <Show when={!isSignedOut()}>
            <div data-component="workspace" inert={isCovered()}>
              <div ref={sidebar.setTitlebarHost} data-slot="titlebar-host" />
              <div data-slot="desk">
                <ShellSidebar sidebar={sidebar} disabled={isCovered()}>
                  <Dynamic component={props.account} />
                </ShellSidebar>
                <ShellWorkspace sidebar={sidebar}>{props.children}</ShellWorkspace>
              </div>
            </div>
          </Show>
          <Show when={isCovered()}>
            <div data-component="workspace-entry">
              <Dynamic component={props.entry} />
            </div>
          </Show>
        </SidebarProvider>
      </ShellSidebarProvider>
    </BodiesProvider>
  )
}
