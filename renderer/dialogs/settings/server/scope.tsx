// Provides the server whose providers, models and configuration the settings show. It may differ from the window's
// server, except in the classic design.

import { QueryClientProvider } from "@tanstack/solid-query"
import { type ParentProps, Show } from "solid-js"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { ModelsProvider } from "#renderer/state/model/models.ts"
import { ServerSyncProvider } from "#renderer/sync/mirror/server-sync.tsx"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { ServerSDKProvider, useServerBundle } from "#renderer/sync/server/server-choice.ts"

/**
 * In the classic design the children render directly and use the contexts around them. In the new
 * one they get contexts for the selected server, and nothing is rendered while none is selected.
 * The keyed Show rebuilds the whole subtree for another server, so local state of the pages
 * doesn't carry over.
 */
export function SettingsServerScope(props: ParentProps) {
  const { settings } = useGlobal()
  const { general } = useSettings()
  return (
    <Show when={general.newLayoutDesigns()} fallback={props.children}>
      <Show when={settings.server.selected()} keyed>
        {(server) => <SettingsServerDataProviders server={server}>{props.children}</SettingsServerDataProviders>}
      </Show>
    </Show>
  )
}

/** Settings don't belong to a folder. */
export const noDirectory = () => undefined

/**
 * The query client, the SDK and the mirror all get their server from the same accessor, so the
 * pages inside can't mix the data of two servers.
 */
function SettingsServerDataProviders(props: ParentProps<{ server: ServerConnection }>) {
  const server = () => props.server
  const bundle = useServerBundle({ server })
  return (
    <QueryClientProvider client={bundle().queryClient}>
      <ServerSDKProvider server={server}>
        <ServerSyncProvider server={server}>
          <ModelsProvider directory={noDirectory}>{props.children}</ModelsProvider>
        </ServerSyncProvider>
      </ServerSDKProvider>
    </QueryClientProvider>
  )
}
