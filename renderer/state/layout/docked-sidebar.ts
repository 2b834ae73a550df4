import { createWindowWidth } from "#renderer/kit/window-width.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

/** From this width on, the classic sidebar can stand beside the page. */
export const FIXED_SIDEBAR_WIDTH = 1280

/** Whether it does. Otherwise it slides over the page, as a panel of the workbench leaves no room for both. */
export function useSidebarDocked() {
  const [width, workbench] = [createWindowWidth(), useShellSidebar()]
  return () => width() >= FIXED_SIDEBAR_WIDTH && !workbench?.panelOpen()
}
