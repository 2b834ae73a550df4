// The sidebar of a narrow window, which slides in over the page.

import { Drawer, DrawerContent, DrawerTitle } from "#renderer/kit/dialog/drawer.tsx"
import { Sidebar } from "#renderer/layout/classic/classic-sidebar.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useLayout } from "#renderer/state/layout/layout.ts"

/**
 * The drawer keeps no state of its own: it is open as long as the layout state says so, and it
 * passes back only requests to close. On a page that runs right to left, it sits on the right.
 */
export default function SidebarDrawer() {
  const { mobileSidebar } = useLayout()
  const { t } = useLanguage()
  return (
    <Drawer
      open={mobileSidebar.opened()}
      onOpenChange={(open) => open || mobileSidebar.hide()}
      side={document.dir === "rtl" ? "right" : "left"}
    >
      <DrawerContent data-slot="classic-drawer">
        <DrawerTitle class="sr-only">{t("sidebar.menu.toggle")}</DrawerTitle>
        <Sidebar mobile />
      </DrawerContent>
    </Drawer>
  )
}
