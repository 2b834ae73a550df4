// The panels of the classic design, with the terminal below all others.

import { type ParentProps, Show } from "solid-js"
import { Tabs } from "#renderer/kit/panel/tabs.tsx"
import { createWindowWidth, DESKTOP_WIDTH } from "#renderer/kit/window-width.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { PanelRow, type PanelsProps } from "#renderer/session/page/panel-row.tsx"
import { TerminalPane } from "#renderer/session/page/terminal.tsx"
import type { SidePanel } from "#renderer/session/panel/side-panel.tsx"
import { createSizing } from "#renderer/state/panel/sizing.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import "./classic-panels.css"

export default function ClassicPanels(props: ParentProps<PanelsProps>) {
  const { params, view } = useSessionLayout()
  const width = createWindowWidth()
  const sizing = createSizing()
  const isNarrow = () => width() < DESKTOP_WIDTH
  // In a narrow window, the side panel is shown only for the review, not for the file tree alone.
  const sidePanel = () => (isNarrow() && !view().reviewPanel.opened() ? undefined : props.sidePanel)
  return (
    <div data-component="classic-panels">
      <Show when={isNarrow() && (params.id || view().reviewPanel.opened()) ? props.sidePanel : undefined}>
        {(sidePanel) => <ViewTabs changes={sidePanel().changes} />}
      </Show>
      <PanelRow sidePanel={sidePanel()} terminal={undefined}>
        {props.children}
      </PanelRow>
      <Show when={props.terminal && view().terminal.opened()}>
        <TerminalPane terminal={props.terminal} isBelow sizing={sizing} />
      </Show>
    </div>
  )
}

/** A narrow window shows either the conversation or its changes. */
function ViewTabs(props: Pick<SidePanel, "changes">) {
  const { view } = useSessionLayout()
  const { t } = useLanguage()
  const panel = () => view().reviewPanel
  return (
    <Tabs
      variant="alt"
      value={panel().opened() ? "changes" : "session"}
      onChange={(tab) => (tab === "session" ? panel().close() : panel().opened() || props.changes.show())}
    >
      <Tabs.List aria-label={t("session.page.views")}>
        <Tabs.Trigger value="session">{t("session.tab.session")}</Tabs.Trigger>
        <Tabs.Trigger value="changes">
          {props.changes.count() > 0
            ? t("session.review.filesChanged", { count: props.changes.count() })
            : t("session.tab.review")}
        </Tabs.Trigger>
      </Tabs.List>
    </Tabs>
  )
}
