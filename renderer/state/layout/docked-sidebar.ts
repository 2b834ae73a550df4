import { createWindowWidth } from "#renderer/kit/window-width.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

/** The minimum window width at which the classic sidebar is beside the page. */
export const FIXED_SIDEBAR_WIDTH = 1280

/** Whether the classic sidebar is beside the page. Otherwise it slides over it. */
export function useSidebarDocked() {
  const width = createWindowWidth()
  const workbench = useShellSidebar()
  return () => width() >= FIXED_SIDEBAR_WIDTH && !workbench?.panelOpen()
}
