// The side panel with the changes and files of a conversation. Its views are loaded only when they are needed.

import { batch, type Component, createEffect, createMemo, lazy, on, onCleanup } from "solid-js"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import type { CommandPanel } from "#renderer/session/actions/commands.ts"
import { usePaletteCommand } from "#renderer/session/palette.tsx"
import { createPanelController, type PanelController } from "#renderer/session/panel/session-panel-controller.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import type { createSizing } from "#renderer/state/panel/sizing.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

const SessionSidePanel = lazy(() => import("#renderer/session/panel/session-panel.tsx"))

export interface SidePanel {
  /** Shown while the review or the file tree is open. */
  View: Component<{ sizing: ReturnType<typeof createSizing> }>
  showFile: (path: string) => void
  changes: { count: () => number; show: () => void }
  commands: CommandPanel
}

/** Called once by each conversation page. */
export function createSidePanel(): SidePanel {
  const panel = createPanelController()
  const openFile = usePaletteCommand(panel.openFile)
  registerCommands(panel)
  alternateWithWorkbench()
  preloadViews(panel.review)

  /** The panel also gets the keyboard, so that Ctrl+F searches the file. */
  function showFile(path: string) {
    panel.openFile(path)
    queueMicrotask(() =>
      document
        .querySelector<HTMLElement>('[data-slot="side-stack"]')
        ?.focus({ preventScroll: true, focusVisible: false })
    )
  }

  return {
    View: (props) => <SessionSidePanel panel={panel} sizing={props.sizing} />,
    showFile,
    changes: { count: panel.review.reviewCount, show: () => panel.open("review") },
    commands: { activeFileTab: panel.activeFileTab, closableTab: panel.closableTab, openFile }
  }
}

/** Loads the views when the panel opens, or when the browser is idle after the agent has changed files. */
function preloadViews(review: PanelController["review"]) {
  const load = () =>
    void Promise.all([SessionSidePanel.preload(), review.preload()]).catch(logFailure("load the review"))
  const mayOpenSoon = createMemo(review.turnChangedFiles)
  createEffect(() => {
    if (review.isWanted()) return load()
    if (!mayOpenSoon()) return
    const idleCallback = requestIdleCallback(load)
    onCleanup(() => cancelIdleCallback(idleCallback))
  })
}

function registerCommands(panel: PanelController) {
  const { view } = useSessionLayout()
  const { fileTree } = useLayout()
  const { general } = useSettings()
  const { t } = useLanguage()
  function toggle() {
    view().reviewPanel.toggle()
    // The command asks for the changes. Without any, the panel would offer to choose a file instead.
    if (view().reviewPanel.opened() && ["review", "empty"].includes(panel.activeTab())) panel.activate("review")
  }
  /** For the button "Changes": if the panel shows a file, it switches to the changes instead of closing. */
  function toggleChanges() {
    if (view().reviewPanel.opened() && panel.activeTab() === "review") view().reviewPanel.close()
    else panel.open("review")
  }
  const commands = [
    { id: "review.toggle", keybind: "mod+shift+r", onSelect: toggle },
    { id: "fileTree.toggle", keybind: "mod+\\", onSelect: fileTree.toggle },
    { id: "context.open", slash: "context", onSelect: () => panel.open("context") }
  ] as const
  useCommand().register("session-panel", () => [
    ...commands.map((command) => ({
      ...command,
      disabled: command.id === "fileTree.toggle" && !general.showFileTree(),
      title: t(`command.${command.id}`),
      category: t("command.category.view")
    })),
    { id: "review.changes", title: "", hidden: true, onSelect: toggleChanges }
  ])
}

/**
 * Closes the side panel when a panel of the workbench opens, and vice versa, because both use the space beside the
 * conversation.
 */
function alternateWithWorkbench() {
  const workbench = useShellSidebar()
  const { view } = useSessionLayout()
  const { fileTree } = useLayout()
  if (!workbench) return
  const panels = [view().reviewPanel, fileTree]
  const isWorkbenchOpen = createMemo(() => workbench.panelOpen())
  createEffect(on(isWorkbenchOpen, (isOpen) => isOpen && batch(() => panels.forEach((panel) => panel.close()))))

  const isPanelOpen = createMemo(() => panels.some((panel) => panel.opened()))
  createEffect(on(isPanelOpen, (isOpen) => isOpen && isWorkbenchOpen() && workbench.hidePanel(), { defer: true }))
  createEffect(() => workbench.setSidePanelOpen(isPanelOpen()))
  onCleanup(() => workbench.setSidePanelOpen(false))
}
