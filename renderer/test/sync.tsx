// The providers of servers and their mirrored data, for tests.

import type { Component, ParentProps } from "solid-js"
import { ServerSyncProvider } from "#renderer/sync/mirror/server-sync.tsx"
import { SDKProvider } from "#renderer/sync/sdk.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { GlobalProvider } from "#renderer/sync/server/global.ts"
import { ServerProvider } from "#renderer/sync/server/list/server-connections.ts"
import { ServerSDKProvider } from "#renderer/sync/server/server-choice.ts"

/** A `wrapper` for `mount`. The server is the local and active one, and the directory is open. */
export function connectedTo(server: { connection: ServerConnection; directory: string }): Component<ParentProps> {
  const key = ServerConnection.key(server.connection)
  return (props) => (
    <ServerProvider defaultServer={key} canonicalLocalServer={key} servers={[server.connection]}>
      <GlobalProvider>
        <ServerSDKProvider>
          <ServerSyncProvider>
            <SDKProvider directory={server.directory}>{props.children}</SDKProvider>
          </ServerSyncProvider>
        </ServerSDKProvider>
      </GlobalProvider>
    </ServerProvider>
  )
}
