/*
 * Builds the settings page for server connections around one controller, which both the list and
 * the form receive, so either can change the mode that the page reads. When the active server's
 * key changes, the whole dialog closes; the deferred effect ignores the key it starts with.
 */
import { createEffect, on, Show } from "solid-js"
import { ServerConnectionForm } from "#renderer/dialogs/server/form.tsx"
import { useServerManagementController } from "#renderer/dialogs/server/server-controller.ts"
import { ServerConnectionList } from "#renderer/dialogs/server/server-list.tsx"
import { SettingsPage } from "#renderer/dialogs/settings/settings-page.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

export function SettingsServers() {
  const server = useServer()
  const dialog = useDialog()
  const { t } = useLanguage()
  const controller = useServerManagementController({ navigateOnAdd: false })
  // Another active server rebuilds the pages, and with them the contexts of this dialog.
  createEffect(on(server.key, dialog.close, { defer: true }))

  // The list is the fallback: it appears whenever the controller is not in form mode, and leaving
  // the form restores the plain title.
  return (
    <SettingsPage title={controller.isFormMode() ? controller.formTitle() : t("settings.tab.servers")}>
      <Show when={controller.isFormMode()} fallback={<ServerConnectionList controller={controller} />}>
        <ServerConnectionForm controller={controller} />
      </Show>
    </SettingsPage>
  )
}
