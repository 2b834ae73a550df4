/*
 * Renders a menu that picks one of the known servers and writes its key to the settings' own
 * selection. The trigger shows the selected server with its health, and the options are radio
 * items that are compared by key. Both read health from the same record, so a change shows in
 * either place.
 */
import { For, Show } from "solid-js"
import { ServerHealthIndicator, ServerRow } from "#renderer/dialogs/server/server-row.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { ServerConnection, serverName } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import "./picker.css"

/**
 * Selects the server whose settings are shown, without changing the server of the window. Hidden if there is only one
 * server.
 */
export function SettingsServerPicker() {
  const { servers, settings } = useGlobal()
  const { general } = useSettings()
  const { t } = useLanguage()
  const health = (server: ServerConnection) => servers.health[ServerConnection.key(server)]
  // Only an explicit false disables an option. A server with no health entry yet gives undefined
  // and can still be chosen.
  const isUnreachable = (server: ServerConnection) => health(server)?.healthy === false

  // The last operand supplies the value, so the selected server reaches the child as an accessor.
  // As the Show isn't keyed, another choice updates the trigger without rebuilding the menu.
  return (
    <Show when={general.newLayoutDesigns() && servers.list().length > 1 && settings.server.selected()}>
      {(selected) => (
        <Menu placement="bottom-end">
          <Menu.Trigger
            as={Button}
            size="small"
            variant="outline"
            class="qv-server-picker"
            aria-label={t("settings.server.pick", { server: serverName(selected()) })}
          >
            <ServerHealthIndicator health={health(selected())} />
            <ServerRow conn={selected()} />
            <Icon name="chevron-down" size="small" />
          </Menu.Trigger>
          <Menu.Portal>
            <Menu.Content class="qv-server-picker-menu">
              <Menu.RadioGroup value={ServerConnection.key(selected())} onChange={settings.server.set}>
                <For each={servers.list()}>
                  {(server) => (
                    <Menu.RadioItem value={ServerConnection.key(server)} disabled={isUnreachable(server)} closeOnSelect>
                      <span data-slot="server-option">
                        <ServerHealthIndicator health={health(server)} />
                        <ServerRow conn={server} status={health(server)} />
                      </span>
                    </Menu.RadioItem>
                  )}
                </For>
              </Menu.RadioGroup>
            </Menu.Content>
          </Menu.Portal>
        </Menu>
      )}
    </Show>
  )
}
