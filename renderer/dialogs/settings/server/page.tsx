/*
 * Shows the page for managing server connections, which is either the list or the form, as the
 * shared controller decides. The effect on the server's key is deferred, so it skips its first
 * run; otherwise the dialog would close as soon as the page is built.
 */
import { createEffect, on, Show } from "solid-js"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useServer } from "#renderer/sync/server/list/list.ts"
import { useServerManagementController } from "../../server/controller.ts"
import { ServerConnectionForm } from "../../server/form.tsx"
import { ServerConnectionList } from "../../server/list.tsx"
import { SettingsPage } from "../page.tsx"

export function SettingsServers() {
  const [server, dialog, { t }] = [useServer(), useDialog(), useLanguage()]
  const controller = useServerManagementController({ navigateOnAdd: false })
  // The pages are built anew for another active server, and with them the contexts that this dialog stands in.
  createEffect(on(server.key, dialog.close, { defer: true }))

  // Title and content depend on the same isFormMode, so they switch together.
  return (
    <SettingsPage title={controller.isFormMode() ? controller.formTitle() : t("settings.tab.servers")}>
      <Show when={controller.isFormMode()} fallback={<ServerConnectionList controller={controller} />}>
        <ServerConnectionForm controller={controller} />
      </Show>
    </SettingsPage>
  )
}
