import { onCleanup, type ParentProps } from "solid-js"
import { Wordmark } from "#renderer/kit/display/logo.tsx"
import {
  Sidebar,
  SidebarContent,
  SidebarFooter,
  SidebarHeader,
  SidebarRail,
  SidebarTrigger
} from "#renderer/kit/panel/sidebar/sidebar.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { WorkbenchSidebar } from "#renderer/workbench/sidebar/shell.ts"
import "./workbench-sidebar.css"

const HISTORY_ID = "qv-session-history"

/** The left column. The list of conversations renders itself into it; the children are the footer. */
export function ShellSidebar(props: ParentProps<{ sidebar: WorkbenchSidebar; disabled: boolean }>) {
  const { t } = useLanguage()

  function offerHost(element: HTMLElement) {
    props.sidebar.setHost(element)
    // When the window changes between narrow and wide, the other sidebar may already have registered its element.
    onCleanup(() => props.sidebar.setHost((offered) => (offered === element ? undefined : offered)))
  }

  return (
    <Sidebar
      class="qv-session-sidebar"
      label={t("quorvel.sessions.title")}
      disabled={props.disabled}
      style={{ "--sidebar-width": `${props.sidebar.width()}px` }}
      edge={
        <SidebarTrigger
          edge="left"
          label={t("quorvel.sessions.expand")}
          controls={HISTORY_ID}
          disabled={props.disabled}
        />
      }
      rail={
        <SidebarRail
          label={t("quorvel.sessions.resize")}
          aria-controls={HISTORY_ID}
          size={props.sidebar.width()}
          min={props.sidebar.minWidth}
          max={props.sidebar.maxWidth()}
          onResize={props.sidebar.setWidth}
          onReset={props.sidebar.resetWidth}
        />
      }
    >
      <SidebarHeader>
        <Wordmark />
        <SidebarTrigger
          icon="dock"
          label={t("quorvel.sessions.collapse")}
          controls={HISTORY_ID}
          disabled={props.disabled}
        />
      </SidebarHeader>
      <SidebarContent id={HISTORY_ID} ref={offerHost} />
      <SidebarFooter>{props.children}</SidebarFooter>
    </Sidebar>
  )
}
