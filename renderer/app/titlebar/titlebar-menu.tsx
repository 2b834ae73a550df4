// The application menu on systems without a menu bar.

import { For } from "solid-js"
import { DESKTOP_MENU, type DesktopMenuItem, desktopMenuVisible } from "#common/native/desktop-menu.ts"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"

export function WindowsAppMenu() {
  const command = useCommand()
  const platform = usePlatform()
  const { t } = useLanguage()
  let focused: Element | null = null
  const rememberFocus = () => (focused = document.activeElement)

  const canUpdate = () => (platform.updater?.state().status ?? "disabled") !== "disabled"
  const isEnabled = (item: DesktopMenuItem) =>
    (item.enabled !== "updater" || canUpdate()) &&
    (!item.command || command.options.some(({ id, disabled }) => id === item.command && !disabled))

  function run(item: DesktopMenuItem) {
    // Restores the focus that the menu has taken, because commands like "paste" apply to the focused field.
    if (focused instanceof HTMLElement && focused.isConnected) focused.focus({ preventScroll: true })
    if (item.command) command.trigger(item.command)
    else if (item.action)
      platform.runDesktopMenuAction?.(item.action).catch((error) => console.warn(`"${item.action}" failed`, error))
    else if (item.href) platform.openExternal(item.href)
  }

  const row = (item: DesktopMenuItem) => (
    <Menu.Item
      shortcut={item.command ? command.keybind(item.command) : item.accelerator?.windows}
      disabled={!isEnabled(item)}
      deferSelect
      onSelect={() => run(item)}
    >
      {item.labelKey && t(item.labelKey)}
    </Menu.Item>
  )

  return (
    <Menu placement="bottom-start">
      <Tooltip placement="bottom" value={t("desktop.menu.ariaLabel")}>
        <Menu.Trigger
          as={IconButton}
          variant="ghost-muted"
          icon="menu"
          aria-label={t("desktop.menu.ariaLabel")}
          onPointerDown={rememberFocus}
          onKeyDown={rememberFocus}
        />
      </Tooltip>
      <Menu.Portal>
        <Menu.Content>
          <Menu.Group>
            <Menu.GroupLabel>{t("app.name.desktop")}</Menu.GroupLabel>
            <For each={DESKTOP_MENU.filter(isInPage)}>
              {(menu) => (
                <Menu.Sub>
                  <Menu.SubTrigger>{t(menu.labelKey)}</Menu.SubTrigger>
                  <Menu.Portal>
                    <Menu.SubContent>
                      <For each={menu.items.filter(isInPage)}>
                        {(entry) => (entry.type === "separator" ? <Menu.Separator /> : row(entry))}
                      </For>
                    </Menu.SubContent>
                  </Menu.Portal>
                </Menu.Sub>
              )}
            </For>
          </Menu.Group>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}

const isInPage = (entry: Parameters<typeof desktopMenuVisible>[0]) => desktopMenuVisible(entry, "windows")
