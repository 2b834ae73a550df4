// Owns a bundle for each listed server, even if it is not shown, and polls the health of the servers.

import {
  type Accessor,
  createComputed,
  createEffect,
  createMemo,
  createRoot,
  createSignal,
  getOwner,
  onCleanup,
  untrack
} from "solid-js"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { createServerCtx, type ServerBundle } from "#renderer/sync/server/bundle.ts"
import { accessKey, ServerConnection, type ServerKey } from "#renderer/sync/server/connection.ts"
import { useServerHealth } from "#renderer/sync/server/health.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

export const { provider: GlobalProvider, use: useGlobal } = createSimpleContext({ name: "Global", init: createGlobal })

interface BundleEntry {
  readonly bundle: ServerBundle
  readonly access: string
  readonly dispose: () => void
  /** A signal that makes computations which use this bundle run again with its successor. */
  readonly isReplaced: Accessor<boolean>
  readonly markReplaced: () => void
}

function createGlobal() {
  const server = useServer()
  const owner = getOwner()
  const health = useServerHealth(server.list, () => true)
  const bundles = new Map<ServerKey, BundleEntry>()

  /** Returns the server's bundle, and tracks it: it is replaced when the server's address or credentials change. */
  function ensureServerCtx(connection: ServerConnection) {
    const key = ServerConnection.key(connection)
    // Takes the connection from the list, because the given one can still have an old password.
    const entry = untrack(() => ensureBundle(key, server.find(key) ?? connection))
    entry.isReplaced()
    return entry.bundle
  }

  function ensureBundle(key: ServerKey, connection: ServerConnection) {
    const access = accessKey(connection.http)
    const old = bundles.get(key)
    if (old?.access === access) return old
    old?.dispose()
    const [isReplaced, setReplaced] = createSignal(false)
    const entry = createRoot((dispose): BundleEntry => {
      const bundle = createServerCtx(connection, server.scope(key), server.projects.forServer(key))
      return { bundle, access, dispose, isReplaced, markReplaced: () => setReplaced(true) }
    }, owner)
    bundles.set(key, entry)
    old?.markReplaced()
    return entry
  }

  createComputed(() => {
    for (const connection of server.list()) ensureBundle(ServerConnection.key(connection), connection)
  })

  // Runs as an effect, so that the views have stopped using a bundle before it is disposed.
  createEffect(() => {
    const listed = new Set(server.list().map(ServerConnection.key))
    for (const [key, entry] of bundles) {
      if (listed.has(key)) continue
      bundles.delete(key)
      entry.dispose()
    }
  })

  createEffect(() => {
    for (const [key, status] of Object.entries(health)) {
      if (status?.healthy) bundles.get(key)?.bundle.sdk.retryNow()
    }
  })

  onCleanup(() => bundles.forEach((entry) => entry.dispose()))

  return { servers: { list: server.list, health }, settings: { server: createSettingsServer(server) }, ensureServerCtx }
}

/** The server that is selected in the settings. */
function createSettingsServer(server: ReturnType<typeof useServer>) {
  const [key, setKey] = createSignal<ServerKey>()
  const selected = createMemo(() => server.find(key() ?? "") ?? server.list()[0])
  createComputed(() => {
    const shown = selected()
    const shownKey = shown && ServerConnection.key(shown)
    if (key() !== shownKey) setKey(shownKey)
  })
  return { key, selected, set: (next: ServerKey) => void setKey(next) }
}
