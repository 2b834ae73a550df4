// The server that a part of the page uses.

import { type Accessor, createMemo } from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

export interface ServerChoice {
  /** The active server by default. */
  server?: Accessor<ServerConnection | undefined> | undefined
}

export const { provider: ServerSDKProvider, use: useServerSDK } = createSimpleContext({
  name: "ServerSDK",
  init(props: ServerChoice) {
    const bundle = useServerBundle(props)
    return () => bundle().sdk
  }
})

export function useServerProtocol() {
  const sdk = useServerSDK()
  return () => sdk().protocolKind()
}

export function useServerBundle(choice: ServerChoice) {
  const global = useGlobal()
  const server = useServer()
  const { t } = useLanguage()
  const bundle = createMemo(() => {
    const connection = choice.server?.() ?? server.current()
    if (!connection) throw new Error(t("error.serverSDK.noServerAvailable"))
    return global.ensureServerCtx(connection)
  })
  return bundle
}
