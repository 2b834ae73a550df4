// The controls that the pages of conversations and drafts put into the title bar.

import { lazy, type ParentProps, Show } from "solid-js"
import { Portal } from "solid-js/web"
import { Button } from "#renderer/kit/control/button.tsx"
import { Keybind } from "#renderer/kit/display/chip.tsx"
import { createWindowWidth, DESKTOP_WIDTH } from "#renderer/kit/window-width.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { StatusPopover } from "#renderer/session/header/status.tsx"
import { PanelToggle } from "#renderer/session/header/toggle.tsx"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { displayName } from "#renderer/state/project/avatar.ts"
import { isManagedFolder, projectForDirectory } from "#renderer/state/project/workspace.ts"
import { useSessionLayout } from "#renderer/state/route/session.ts"
import { useTitlebarCenterMount, useTitlebarRightMount } from "#renderer/state/titlebar.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import "./header.css"

/**
 * `Show` evaluates its fallback only when the condition is false, so the new design never requests
 * this module.
 */
const ClassicActions = lazy(() => import("#renderer/session/header/classic-header.tsx"))

/**
 * Sends the search box to the center mount and the other controls to the right one. The search box
 * needs both its setting and a wide window. On the right, the design setting chooses between the
 * classic set and the status button with the review switch.
 */
export function SessionHeader() {
  const settings = useSettings()
  const { view } = useSessionLayout()
  const width = createWindowWidth()
  const center = useTitlebarCenterMount()
  const right = useTitlebarRightMount()
  // A width of exactly `DESKTOP_WIDTH` counts as wide. The classic controls use the same
  // comparison, so both designs change at the same width.
  const isWide = () => width() >= DESKTOP_WIDTH
  return (
    <>
      <Show when={settings.visibility.search() && isWide()}>
        <Mounted in={center()}>
          <SearchBox />
        </Mounted>
      </Show>
      <Mounted in={right()}>
        <Show when={settings.general.newLayoutDesigns()} fallback={<ClassicActions />}>
          <StatusPopover />
          <Show when={isWide()}>
            <PanelToggle
              command="review.toggle"
              icon="sidebar-right"
              controls="review-panel"
              opened={view().reviewPanel.opened()}
            />
          </Show>
        </Show>
      </Mounted>
    </>
  )
}

/**
 * Doesn't look at the design setting, so a draft gets the same single control in both designs. The
 * popover still checks for itself whether the status is visible.
 */
export function DraftStatus() {
  const right = useTitlebarRightMount()
  return (
    <Mounted in={right()}>
      <StatusPopover />
    </Mounted>
  )
}

/**
 * Renders nothing until the mount exists, because a `Portal` without a mount would put its
 * children into `document.body`. `keyed` builds the portal and its children anew when the title
 * bar supplies another element.
 */
const Mounted = (props: ParentProps<{ in: HTMLElement | undefined }>) => (
  <Show when={props.in} keyed>
    {(mount) => <Portal mount={mount}>{props.children}</Portal>}
  </Show>
)

/**
 * Only looks like a search field. A click triggers the `file.open` command, and the displayed keys
 * are read from the same command, so the two can't drift apart.
 */
function SearchBox() {
  const sdk = useSDK()
  const layout = useLayout()
  const command = useCommand()
  const { t } = useLanguage()
  // A directory outside the listed projects still needs a name, so it stands in as the worktree of
  // a minimal project.
  const project = () => projectForDirectory(sdk().directory, layout.projects.list()) ?? { worktree: sdk().directory }
  return (
    <Button
      data-slot="session-search"
      variant="outline-muted"
      size="compact"
      icon="search"
      onClick={() => command.trigger("file.open")}
    >
      <span data-slot="button-label">
        {isManagedFolder(sdk().directory)
          ? t("session.header.searchFiles")
          : t("session.header.search.placeholder", { project: displayName(project()) })}
      </span>
      <Keybind variant="ghost" keys={command.keybindParts("file.open")} />
    </Button>
  )
}
