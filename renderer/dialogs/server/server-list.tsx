// Lists the known servers, each with its menu.

import "./server-list.css"
import { createSignal, For, Show } from "solid-js"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { isWslServer, type ServerController } from "#renderer/dialogs/server/server-controller.ts"
import { ServerHealthIndicator, ServerRow } from "#renderer/dialogs/server/server-row.tsx"
import { InactiveWslServers } from "#renderer/dialogs/wsl/servers.tsx"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { ConfirmationDialog } from "#renderer/kit/dialog/controlled.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { Tag } from "#renderer/kit/display/chip.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { ServerConnection, type ServerKey, serverName } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

/**
 * Rows for the connections in `server.list()` come first, then on platforms with WSL the inactive
 * servers. Both kinds ask through `askToDelete`, so one confirmation dialog serves them all.
 */
export function ServerConnectionList(props: { controller: ServerController }) {
  const server = useServer()
  const { wslServers } = usePlatform()
  const { t } = useLanguage()
  // Separate from `isAsking`, so that the name stays while the dialog fades out.
  const [serverToDelete, setServerToDelete] = createSignal<{ key: ServerKey; name: string }>()
  // Decides alone whether the confirmation is open and whether a confirmation still counts.
  const [isAsking, setAsking] = createSignal(false)

  // The name is set before the dialog opens, so that it does not appear with the name of the
  // server chosen before.
  function askToDelete(key: ServerKey, name: string) {
    setServerToDelete({ key, name })
    setAsking(true)
  }

  function remove() {
    // Once confirmed or cancelled, `isAsking` is false, so a second click while the dialog fades
    // out removes nothing.
    const chosen = isAsking() && serverToDelete()
    setAsking(false)
    // Not awaited: the confirmation closes at once, and the controller itself reports when the
    // platform or the tabs fail to let go of the server.
    if (chosen) void props.controller.handleRemove(chosen.key)
  }

  // The choice and the menu stand side by side in a row, because a button may not contain another
  // button.
  return (
    <div data-component="server-list">
      <ul>
        <For each={server.list()}>
          {(connection) => (
            <li>
              <ServerChoice
                conn={connection}
                defaultKey={props.controller.defaultKey()}
                showCredentials
                onSelect={() => void props.controller.select(connection)}
              />
              <ServerRowMenu
                server={connection}
                controller={props.controller}
                onDelete={() => askToDelete(ServerConnection.key(connection), serverName(connection))}
              />
            </li>
          )}
        </For>
        <Show when={wslServers}>
          <InactiveWslServers onDelete={askToDelete} />
        </Show>
      </ul>
      <AddServerMenu onAddServer={props.controller.startAdd} />
      <ConfirmationDialog
        open={isAsking()}
        title={t("dialog.server.delete.title")}
        description={t("dialog.server.delete.description")}
        target={serverToDelete()?.name}
        confirmLabel={t("dialog.server.delete.action")}
        cancelLabel={t("common.cancel")}
        onConfirm={remove}
        onCancel={() => setAsking(false)}
      />
    </div>
  )
}

/** A row that switches to its server, unless the server is unreachable. */
export function ServerChoice(props: {
  conn: ServerConnection
  /**
   * Null when no server is the default; then no row gets the tag.
   */
  defaultKey: ServerKey | null
  showCredentials?: boolean
  /**
   * Not called while the server is known to be unreachable.
   */
  onSelect: () => void
}) {
  const server = useServer()
  const { servers } = useGlobal()
  const { t } = useLanguage()
  const key = () => ServerConnection.key(props.conn)
  // Undefined until the server has been checked.
  const health = () => servers.health[key()]
  // Compared with `false` on purpose: a server without a result yet gives `undefined` and can
  // still be chosen. The controller applies the same test in `select`.
  const isBlocked = () => health()?.healthy === false
  // With `aria-disabled` instead of `disabled` the row can still be focused and read out, but the
  // browser also still delivers clicks, so the handler has to hold them back itself.
  return (
    <button
      type="button"
      data-component="server-choice"
      aria-current={key() === server.key()}
      aria-disabled={isBlocked()}
      onClick={() => isBlocked() || props.onSelect()}
    >
      <ServerHealthIndicator health={health()} />
      <ServerRow
        conn={props.conn}
        status={health()}
        dimmed={isBlocked()}
        showCredentials={props.showCredentials ?? false}
        badge={key() === props.defaultKey && <Tag>{t("common.default")}</Tag>}
      >
        <Show when={key() === server.key()}>
          <Icon name="check" />
        </Show>
      </ServerRow>
    </button>
  )
}

/**
 * Only HTTP connections can be edited, as the form works on their address and credentials. A WSL
 * server can be deleted even if the list does not call it removable, because the controller has
 * the platform remove it first.
 */
function ServerRowMenu(props: { server: ServerConnection; controller: ServerController; onDelete: () => void }) {
  const server = useServer()
  const { t } = useLanguage()
  const key = () => ServerConnection.key(props.server)
  // Turns the second item into a switch: for the default server it passes null and clears the
  // default, for another one it passes that server's key.
  const isDefault = () => props.controller.defaultKey() === key()
  // The menu is modal, or the dialog around the list would hide it from screen readers.
  return (
    <Menu placement="bottom-end" gutter={6}>
      <Menu.Trigger as={IconButton} variant="ghost-muted" icon="outline-dots" aria-label={t("common.moreOptions")} />
      <Menu.Portal>
        <Menu.Content>
          <Menu.Group>
            <Menu.GroupLabel>{t("settings.section.server")}</Menu.GroupLabel>
            <Menu.Item
              deferSelect
              disabled={props.server.type !== "http"}
              onSelect={() => props.server.type === "http" && props.controller.startEdit(props.server)}
            >
              {t("dialog.server.menu.edit")}
            </Menu.Item>
            <Menu.Item onSelect={() => void props.controller.setDefault(isDefault() ? null : key())}>
              {t(isDefault() ? "dialog.server.menu.defaultRemove" : "dialog.server.menu.default")}
            </Menu.Item>
            <Menu.Separator />
            <Menu.Item
              deferSelect
              variant="danger"
              disabled={!isWslServer(key()) && !server.isRemovable(key())}
              onSelect={() => props.onDelete()}
            >
              {t("dialog.server.menu.delete")}
            </Menu.Item>
          </Menu.Group>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}

/** Adds a server by its address, or on Windows also inside a Linux distribution. */
function AddServerMenu(props: { onAddServer: () => void }) {
  // Present only where the platform can run servers in WSL. It decides between a plain button and
  // a menu with two entries.
  const { wslServers } = usePlatform()
  const dialog = useDialog()
  const { t } = useLanguage()
  // Receives the error if the WSL dialog cannot be loaded or opened; without it the rejected
  // promise would go unhandled.
  const report = useRequestFailure()

  /** Opens above the current dialog, so that closing it returns there. */
  async function addWslServer() {
    // Loaded on demand, so the code of the WSL dialog is fetched only when someone asks for it.
    const { DialogAddWslServer } = await import("#renderer/dialogs/wsl/wsl-dialog.tsx")
    await dialog.push(() => <DialogAddWslServer />)
  }

  // With a single way to add a server, the button starts the form directly instead of opening a
  // menu with one entry.
  return (
    <Show
      when={wslServers}
      fallback={
        <Button size="small" icon="plus" onClick={() => props.onAddServer()}>
          {t("dialog.server.add.button")}
        </Button>
      }
    >
      <Menu placement="bottom-end">
        <Menu.Trigger as={Button} size="small" icon="plus">
          {t("dialog.server.add.button")}
        </Menu.Trigger>
        <Menu.Portal>
          <Menu.Content>
            <Menu.Item deferSelect onSelect={() => props.onAddServer()}>
              {t("dialog.server.add.button")}
            </Menu.Item>
            <Menu.Item deferSelect onSelect={() => void addWslServer().catch(report)}>
              {t("wsl.server.add")}
            </Menu.Item>
          </Menu.Content>
        </Menu.Portal>
      </Menu>
    </Show>
  )
}
