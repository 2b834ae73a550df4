// The server whose providers, models and configuration the settings show. It need not be the one that the window uses.

import { QueryClientProvider } from "@tanstack/solid-query"
import { createMemo, type ParentProps, Show } from "solid-js"
import { ModelsProvider } from "#renderer/state/model/models.ts"
import { ServerSyncProvider, useServerSync } from "#renderer/sync/mirror/context.tsx"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { ServerSDKProvider, useServerBundle } from "#renderer/sync/server/context.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"

export function SettingsServerScope(props: ParentProps) {
  const { settings } = useGlobal()
  return (
    <Show when={settings.server.selected()} keyed>
      {(server) => <SettingsServerDataProviders server={server}>{props.children}</SettingsServerDataProviders>}
    </Show>
  )
}

/** The server starts its folders anew after a change of its configuration, which stops the turns that run in them. */
export function useServerIsWorking() {
  const sync = useServerSync()
  const isWorking = createMemo(() => {
    const { session_status, session_working } = sync().session.data
    return Object.keys(session_status).some(session_working)
  })
  return isWorking
}

/** Settings belong to no folder. */
export const noDirectory = () => undefined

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
