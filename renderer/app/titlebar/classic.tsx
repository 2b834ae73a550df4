// The buttons of the classic title bar, which has no tabs: sidebar, back and forward.

import { Show } from "solid-js"
import type { createRouteHistory } from "#renderer/app/titlebar/history.ts"
import { IconButton } from "#renderer/kit/control/button.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { Tooltip, TooltipKeybind } from "#renderer/kit/popup/tooltip.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { useSidebarDocked } from "#renderer/state/layout/docked-sidebar.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"

/**
 * Shows one of two sidebar buttons: the toggle of the mobile sidebar while the sidebar is not
 * docked, otherwise the toggle of the docked one, whose tooltip also names its keybind. Back and
 * forward appear only if the setting is on and at least one project is listed. The history comes
 * from the caller, so no navigation state is kept here.
 */
export default function ClassicNavigation(props: { history: ReturnType<typeof createRouteHistory> }) {
  const { sidebar, mobileSidebar, projects } = useLayout()
  const command = useCommand()
  const { t } = useLanguage()
  // `showNavigation` is read in the JSX, because a value destructured here would be read only
  // once.
  const { general } = useSettings()
  const isDocked = useSidebarDocked()
  return (
    <>
      <Show when={!isDocked()}>
        <Tooltip placement="bottom" value={t("sidebar.menu.toggle")}>
          <IconButton
            variant="ghost-muted"
            icon="sidebar"
            aria-label={t("sidebar.menu.toggle")}
            aria-expanded={mobileSidebar.opened()}
            onClick={mobileSidebar.toggle}
          />
        </Tooltip>
      </Show>
      <Show when={isDocked()}>
        <TooltipKeybind
          placement="bottom"
          title={t("command.sidebar.toggle")}
          keybind={command.keybind("sidebar.toggle")}
        >
          <IconButton
            variant="ghost-muted"
            icon={sidebar.opened() ? "sidebar-active" : "sidebar"}
            aria-label={t("command.sidebar.toggle")}
            aria-expanded={sidebar.opened()}
            onClick={sidebar.toggle}
          />
        </TooltipKeybind>
      </Show>
      <Show when={general.showNavigation() && projects.list().length > 0}>
        <HistoryButton
          icon="chevron-left"
          label={t("common.goBack")}
          enabled={props.history.canBack()}
          go={props.history.back}
        />
        <HistoryButton
          icon="chevron-right"
          label={t("common.goForward")}
          enabled={props.history.canForward()}
          go={props.history.forward}
        />
      </Show>
    </>
  )
}

/**
 * The button has only an icon, so the label serves as both its tooltip and its accessible name.
 * The props are not destructured, which lets `enabled` follow the history. `go` is called without
 * the click event, and does nothing if the history has no entry to go to.
 */
const HistoryButton = (props: { icon: IconName; label: string; enabled: boolean; go: () => void }) => (
  <Tooltip placement="bottom" openDelay={800} value={props.label}>
    <IconButton
      variant="ghost-muted"
      icon={props.icon}
      aria-label={props.label}
      disabled={!props.enabled}
      onClick={() => props.go()}
    />
  </Tooltip>
)
