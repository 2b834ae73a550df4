/*
 * Works out which server the current page belongs to and keeps one state per listed server. The
 * list is mapped by key, so a server that stays listed keeps its state while others come and go.
 * Each state follows its server's bundle, and `selected` looks up the state of the active server
 * through `ensure`.
 */
import { createMemo, mapArray, untrack } from "solid-js"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import type { ServerBundle } from "#renderer/sync/server/bundle.ts"
import { ServerConnection, type ServerKey } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

/** The server in the address or of the open draft, or the selected one. */
export function useActiveServer() {
  const server = useServer()
  const tabs = useTabs()
  const key = createMemo(() => {
    const route = tabs.route()
    const namedServer =
      route.type === "session" ? route.server : route.type === "draft" ? tabs.current()?.server : undefined
    // A name in the address counts only while that server is listed. If a session address names
    // "b" and "b" was removed, the result is the selected server's key.
    return namedServer && server.find(namedServer) ? namedServer : server.key()
  })
  return key
}

/**
 * Creates a state for each listed server, also for those in the background. It is disposed with the server's bundle.
 */
export function createServerStates<State>(name: string, create: (bundle: ServerBundle, key: ServerKey) => State) {
  const server = useServer()
  const global = useGlobal()
  const activeServer = useActiveServer()

  function createServerState(key: ServerKey) {
    const bundle = createMemo(() => {
      const connection = server.find(key)
      return connection && global.ensureServerCtx(connection)
    })
    const state = createMemo(() => {
      const current = bundle()
      // Without `untrack`, each signal that `create` reads would rebuild the state. Now only a
      // different bundle does.
      return current && untrack(() => create(current, key))
    })
    return { key, state }
  }
  const states = createMemo(mapArray(() => server.list().map(ServerConnection.key), createServerState))

  function ensure(key: ServerKey) {
    const state = states()
      .find((entry) => entry.key === key)
      ?.state()
    if (!state) throw new Error(`${name} server not found: ${key}`)
    return state
  }

  return { ensure, selected: () => ensure(activeServer()) }
}
