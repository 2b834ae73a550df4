// The classic frame of a window: a rail of projects, the panel of one of them, and the routed page.

import { useLocation } from "@solidjs/router"
import { createEffect, lazy, on, onCleanup, type ParentProps, Show } from "solid-js"
import { ResizeHandle } from "#renderer/kit/panel/resize/handle.tsx"
import { flag } from "#renderer/kit/part.ts"
import { createWindowWidth } from "#renderer/kit/window-width.ts"
import { ClassicLayoutProvider, useClassicLayout } from "#renderer/layout/classic/classic-layout-controller.ts"
import { SidebarPanel } from "#renderer/layout/classic/classic-panel.tsx"
import { Sidebar } from "#renderer/layout/classic/classic-sidebar.tsx"
import { registerClassicCommands } from "#renderer/layout/classic/commands.ts"
import { WorkspaceDialogs } from "#renderer/layout/classic/workspace/dialogs.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettingsCommand } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { FIXED_SIDEBAR_WIDTH, useSidebarDocked } from "#renderer/state/layout/docked-sidebar.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { createSizing } from "#renderer/state/panel/sizing.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import "./layout.css"

const MIN_WIDTH = 244
const RAIL_WIDTH = 64

/**
 * The drawer's code is loaded when the sidebar is first opened while it isn't docked.
 */
const SidebarDrawer = lazy(() => import("#renderer/layout/classic/drawer.tsx"))

/**
 * `Frame` has to be a component of its own, because it reads the context that exists only below
 * the provider.
 */
export default function ClassicLayout(props: ParentProps) {
  return (
    <ClassicLayoutProvider>
      <Frame>{props.children}</Frame>
    </ClassicLayoutProvider>
  )
}

function Frame(props: ParentProps) {
  const classic = useClassicLayout()
  const { mobileSidebar } = useLayout()
  const width = createWindowWidth()
  const location = useLocation()
  const isDocked = useSidebarDocked()
  // `defer` skips the first run, so a later change of the path hides the sidebar, but mounting the
  // frame doesn't.
  createEffect(on(() => location.pathname, mobileSidebar.hide, { defer: true }))
  registerClassicCommands(classic)
  useSettingsCommand()
  listConversationsOnce(() => width() >= FIXED_SIDEBAR_WIDTH)
  return (
    <div data-component="classic-layout">
      <Show when={isDocked()} fallback={mobileSidebar.opened() && <SidebarDrawer />}>
        <DockedSidebar width={width()} />
      </Show>
      <div data-slot="page">{props.children}</div>
      <WorkspaceDialogs />
    </div>
  )
}

/**
 * The element passed to `setArea` contains both the rail and the flyout, so moving from one to the
 * other doesn't count as leaving. Leaving it starts the close timer, and coming back before that
 * fires cancels it.
 */
function DockedSidebar(props: { width: number }) {
  const { flyout } = useClassicLayout()
  const { sidebar, projects } = useLayout()
  const { t } = useLanguage()
  const sizing = createSizing()
  const maxWidth = () => props.width * 0.3 + RAIL_WIDTH
  // In a window of 1000 pixels, the limit is 364, so a stored width of 500 is shown as 364. Below
  // 600 pixels, the limit falls under 244 and the minimum wins, which is why `Math.max` is the
  // outer call. The stored width itself stays unchanged, so the panel grows back with the window.
  const panelWidth = () => Math.max(MIN_WIDTH, Math.min(sidebar.width(), maxWidth()))
  // Undefined if the hovered project is no longer in the list, and then no flyout is rendered.
  const hovered = () => projects.list().find(({ worktree }) => worktree === flyout.hovered())

  return (
    <div
      ref={flyout.setArea}
      data-slot="sidebar"
      data-opened={flag(sidebar.opened())}
      data-sizing={flag(sizing.active())}
      style={{ "--classic-panel": `${panelWidth()}px` }}
      onPointerEnter={flyout.cancelClose}
      onPointerLeave={flyout.closeSoon}
    >
      <Sidebar />
      <Show when={sidebar.opened()} fallback={hovered() && <SidebarPanel project={hovered} merged={false} />}>
        <ResizeHandle
          label={t("quorvel.sessions.resize")}
          direction="horizontal"
          size={panelWidth()}
          min={MIN_WIDTH}
          max={maxWidth()}
          onPointerDown={sizing.start}
          onResize={(size) => {
            sizing.touch()
            sidebar.resize(size)
          }}
        />
      </Show>
    </div>
  )
}

/** The workbench's sidebar lists the same conversations, so opening one of the two closes the other. */
function listConversationsOnce(isWide: () => boolean) {
  const { sidebar } = useLayout()
  const workbench = useShellSidebar()
  if (!workbench) return
  createEffect(() => workbench.setConversationsListed(isWide() && sidebar.opened()))
  // The workbench outlives this effect's last value, so the flag is taken back when the frame goes
  // away.
  onCleanup(() => workbench.setConversationsListed(false))
  // Reacts to changes of `expanded` alone: `on` doesn't track the width, so widening the window
  // later closes nothing. Because of `defer`, a workbench sidebar that is already expanded at the
  // start leaves this one open.
  createEffect(on(workbench.expanded, (expanded) => expanded && isWide() && sidebar.close(), { defer: true }))
}
