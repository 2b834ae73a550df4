// The side panel as the session page knows it. A conversation that changes no file never loads its views.

import { createEffect, createMemo, lazy, onCleanup } from "solid-js"
import { useCommand } from "#renderer/platform/command/command.ts"
import { failed } from "#renderer/platform/failed.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { usePaletteCommand } from "#renderer/session/palette.tsx"
import { shareRoomWithWorkbench } from "#renderer/session/panel/room.ts"
import { createPanelController, type PanelController } from "#renderer/session/panel/session-panel-controller.ts"
import type { SidePanel } from "#renderer/session/slots.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"

const SessionSidePanel = lazy(() => import("#renderer/session/panel/session-panel.tsx"))

export function createSidePanel(): SidePanel {
  const panel = createPanelController()
  const openFile = usePaletteCommand(panel.openFile) ?? panel.openFileBrowser
  registerCommands(panel)
  shareRoomWithWorkbench()
  preloadViews(panel.review)

  return {
    View: (props) => <SessionSidePanel panel={panel} sizing={props.sizing} />,
    showFile: panel.openFile,
    changes: { count: panel.review.reviewCount, show: () => panel.open("review") },
    commands: { activeFileTab: panel.activeFileTab, closableTab: panel.closableTab, openFile }
  }
}

/** Together, when the panel opens; and ahead of that once the agent has changed files, which she is likely to review. */
function preloadViews(review: PanelController["review"]) {
  const load = () => void Promise.all([SessionSidePanel.preload(), review.preload()]).catch(failed("load the review"))
  const isLikely = createMemo(review.turnChangedFiles)
  createEffect(() => {
    if (review.wanted()) return load()
    if (!isLikely()) return
    const waiting = requestIdleCallback(load)
    onCleanup(() => cancelIdleCallback(waiting))
  })
}

function registerCommands(panel: PanelController) {
  const [{ view }, { fileTree }, { general }, { t }] = [useSessionLayout(), useLayout(), useSettings(), useLanguage()]
  function toggle() {
    view().reviewPanel.toggle()
    // She has asked for the changes. Without any, the panel would else ask her to choose a file, also once she commits.
    if (view().reviewPanel.opened() && ["review", "empty"].includes(panel.activeTab())) panel.activate("review")
  }
  /** For a button that is called after the changes: when a file stands in their place, it brings them forward. */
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
