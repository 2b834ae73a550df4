// The application menu on systems without a menu bar.

import { For } from "solid-js"
import { DESKTOP_MENU, type DesktopMenuItem, desktopMenuVisible } from "#common/desktop-menu.ts"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { MenuV2 } from "#renderer/kit/menu/menu.tsx"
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
    <MenuV2.Item
      shortcut={item.command ? command.keybind(item.command) : item.accelerator?.windows}
      disabled={!isEnabled(item)}
      deferSelect
      onSelect={() => run(item)}
    >
      {item.labelKey && t(item.labelKey)}
    </MenuV2.Item>
  )

  return (
    <MenuV2 placement="bottom-start">
      <Tooltip placement="bottom" value={t("desktop.menu.ariaLabel")}>
        <MenuV2.Trigger
          as={IconButton}
          variant="ghost-muted"
          icon="menu"
          aria-label={t("desktop.menu.ariaLabel")}
          onPointerDown={rememberFocus}
          onKeyDown={rememberFocus}
        />
      </Tooltip>
      <MenuV2.Portal>
        <MenuV2.Content>
          <MenuV2.Group>
            <MenuV2.GroupLabel>{t("app.name.desktop")}</MenuV2.GroupLabel>
            <For each={DESKTOP_MENU.filter(isInPage)}>
              {(menu) => (
                <MenuV2.Sub>
                  <MenuV2.SubTrigger>{t(menu.labelKey)}</MenuV2.SubTrigger>
                  <MenuV2.Portal>
                    <MenuV2.SubContent>
                      <For each={menu.items.filter(isInPage)}>
                        {(entry) => (entry.type === "separator" ? <MenuV2.Separator /> : row(entry))}
                      </For>
                    </MenuV2.SubContent>
                  </MenuV2.Portal>
                </MenuV2.Sub>
              )}
            </For>
          </MenuV2.Group>
        </MenuV2.Content>
      </MenuV2.Portal>
    </MenuV2>
  )
}

const isInPage = (entry: Parameters<typeof desktopMenuVisible>[0]) => desktopMenuVisible(entry, "windows")
