// The buttons in the conversation's header that show and hide panels.

import { For, Show } from "solid-js"
import { Portal } from "solid-js/web"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { useBodies } from "#renderer/workbench/bodies.ts"
import { ShellNewMenu } from "#renderer/workbench/frame/navigation/new-menu.tsx"
import { isScholarPanel } from "#renderer/workbench/frame/tabs/tab-label.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import { SCHOLAR_PATH } from "#renderer/workbench/shell/state/shell-state.ts"
import type { WorkbenchSidebar } from "#renderer/workbench/sidebar/shell.ts"
import "./navigation.css"

/**
 * The literal values matter: Panel is derived from them, so an entry added here is also accepted
 * by isOpen and toggle. Entries without a matching body are left out when the buttons are drawn.
 */
const PANELS = [
  { panel: "files", text: "quorvel.module.files", icon: "folder" },
  { panel: "browser", text: "quorvel.module.browser", icon: "browser" },
  { panel: "question", text: "quorvel.scholar.profiles", icon: "graduation-cap" }
] as const

/**
 * Each condition names a function of the sidebar's actions that decides whether the button
 * appears. The command then looks up what it does; a button that appears without an action is
 * disabled and labelled as coming later.
 */
const HOST_TOOLS = [
  { command: "terminal.toggle", condition: "showTerminal", text: "quorvel.mode.terminal", icon: "console" },
  { command: "review.changes", condition: "showChanges", text: "quorvel.mode.changes", icon: "review" }
] as const

/** Rendered in the element that the open page provides, or else in the corner where that would be. */
export const ShellNavigation = (props: { sidebar: WorkbenchSidebar }) => (
  <Show when={props.sidebar.toolsHost()} keyed fallback={<PanelButtons sidebar={props.sidebar} />}>
    {(host) => (
      <Portal mount={host}>
        <PanelButtons sidebar={props.sidebar} />
      </Portal>
    )}
  </Show>
)

/**
 * Reads the sidebar's actions while drawing, so the tools follow what the open page offers. Panels
 * are switched through the shell, while the terminal and the changes are run by the page's own
 * actions.
 */
function PanelButtons(props: { sidebar: WorkbenchSidebar }) {
  const shell = useShell()
  const bodies = useBodies()
  const { t } = useLanguage()
  const { state } = shell

  type Panel = (typeof PANELS)[number]["panel"]
  // The name of the panel is not enough for "question", whose button is judged together with
  // scholarPath. The other buttons compare only the name.
  const isOpen = (panel: Panel) =>
    panel === "question" ? isScholarPanel(state.panel, state.scholarPath) : state.panel === panel

  /** Without a cloud, the panel could only show a message. */
  const lacksCloud = (panel: Panel) => panel === "question" && !bodies.hasCloud()

  // A button that does not count as open opens its panel, even if state.panel already has that
  // name. For "question" this means that a click can lead to SCHOLAR_PATH first, and only the next
  // click hides the panel.
  function toggle(panel: Panel) {
    if (!isOpen(panel)) return shell.openPanel(panel, panel === "question" ? { scholarPath: SCHOLAR_PATH } : {})
    // After a click with the mouse the button has no visible focus, so the cursor returns to the
    // editor and the user can go on typing.
    shell.hidePanel()
    // With the keyboard, the user may want to press the button again.
    if (!document.activeElement?.matches(":focus-visible")) focusEditor(activeEditor())
  }

  type Command = (typeof HOST_TOOLS)[number]["command"]
  // Looked up at each use, so a click runs the action that the page offers at that moment.
  const actionOf = (command: Command) => props.sidebar.actions().hostTool?.(command)

  // Terminal and changes open beside the conversation, so they need the panel's room.
  function run(command: Command) {
    const action = actionOf(command)
    // Leaves before the panel is touched, so a missing action or a missing sign-in does not close
    // what the user has open.
    if (!action || !shell.ensureSignedIn()) return
    // Must be read before the action runs, because toggling changes the answer. With "files" open
    // and the terminal visible, the click hides the terminal and keeps the files. With the
    // terminal hidden, the panel is closed first and the terminal then opens.
    const onlyHides = command === "terminal.toggle" && props.sidebar.actions().isTerminalOpen?.()
    if (!onlyHides) shell.setState({ panel: null })
    action()
  }

  return (
    <nav data-component="shell-navigation" aria-label={t("quorvel.navigation")}>
      <div role="group" aria-label={t("quorvel.panels")}>
        <For each={PANELS.filter(({ panel }) => bodies.hasPanel(panel))}>
          {({ panel, text, icon }) => (
            <ToolButton
              icon={icon}
              variant={lacksCloud(panel) ? "ghost-muted" : "ghost"}
              label={lacksCloud(panel) ? t("quorvel.mode.needsCloud", { name: t(text) }) : t(text)}
              aria-label={t(text)}
              aria-pressed={isOpen(panel)}
              onClick={() => toggle(panel)}
            />
          )}
        </For>
        <For each={HOST_TOOLS.filter(({ condition }) => props.sidebar.actions()[condition]?.())}>
          {({ command, text, icon }) => (
            <ToolButton
              icon={icon}
              label={actionOf(command) ? t(text) : t("quorvel.mode.later", { name: t(text) })}
              aria-label={t(text)}
              disabled={!actionOf(command)}
              onClick={() => run(command)}
            />
          )}
        </For>
      </div>
      <ShellNewMenu />
    </nav>
  )
}
