import { expect, test } from "vitest"
import { DESKTOP_MENU, desktopMenuVisible } from "#common/native/desktop-menu.ts"

/** The shortcuts that macOS assigns to these roles. */
const ROLE_KEYS: Record<string, string> = {
  hide: "Cmd+H",
  hideOthers: "Cmd+Alt+H",
  togglefullscreen: "Ctrl+Cmd+F",
  windowMenu: "Cmd+M"
}

test("no two items of the menu bar have the same shortcut, because only the first would get it", () => {
  const menus = DESKTOP_MENU.filter((menu) => desktopMenuVisible(menu, "macos"))
  const items = menus.flatMap((menu) => [menu, ...menu.items.filter((item) => desktopMenuVisible(item, "macos"))])
  const keys = items.flatMap((item) => {
    const own = "accelerator" in item ? item.accelerator?.macos : undefined
    return own ?? ("role" in item ? (ROLE_KEYS[item.role ?? ""] ?? []) : [])
  })
  expect(keys).toContain("Cmd+W")
  expect(keys).toEqual([...new Set(keys)])
})
