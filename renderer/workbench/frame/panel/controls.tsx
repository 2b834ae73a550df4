import { Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

/** The row below the tabs: the panel's own toolbar, and the agent's current activity. Takes no space while empty. */
export function PanelControls(props: { toolbarRef: (element: HTMLElement) => void }) {
  const [shell, { t }] = [useShell(), useLanguage()]
  const { state } = shell
  // Other panels use the tabs bar for this. Closing here also stops the tool from opening the panel again.
  const isFromTool = () => state.panel !== "browser" && Boolean(state.panelOperationID || state.panelDetail)
  return (
    <div data-slot="panel-head">
      <div ref={(element) => props.toolbarRef(element)} data-slot="panel-toolbar" />
      <Show when={shell.running()}>
        {(activity) => (
          <Button
            data-slot="panel-activity"
            variant="ghost"
            size="compact"
            label={activity().steps.at(-1) || activity().title}
            onClick={() => shell.focusActivity()}
          >
            <span data-slot="dot" />
          </Button>
        )}
      </Show>
      <Show when={isFromTool()}>
        <ToolButton
          icon="dock"
          label={t(state.dockCollapsed ? "quorvel.layout.showAgent" : "quorvel.layout.hideAgent")}
          hintPlacement="top"
          onClick={() => shell.toggleDock()}
        />
        <ToolButton
          icon="equal"
          label={t("quorvel.layout.reset")}
          hintPlacement="top"
          onClick={() => shell.resetLayout()}
        />
        <Button variant="ghost" size="compact" onClick={() => shell.closePanel()}>
          {t("quorvel.close")}
        </Button>
      </Show>
    </div>
  )
}
