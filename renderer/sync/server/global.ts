// Owns one bundle for every listed server, whether or not a page shows it, and polls their health.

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

interface Kept {
  readonly bundle: ServerBundle
  readonly access: string
  readonly dispose: () => void
  /** Tells the computations that hold this bundle to ask again. */
  readonly isReplaced: Accessor<boolean>
  readonly markReplaced: () => void
}

function createGlobal() {
  const server = useServer()
  const owner = getOwner()
  const health = useServerHealth(server.list, () => true)
  const bundles = new Map<ServerKey, Kept>()

  /** The bundle is made anew when the server's address or credentials change; a computation that asks follows. */
  function ensureServerCtx(given: ServerConnection) {
    const key = ServerConnection.key(given)
    // The list holds, so that an entry from before a change can't bring the old password back.
    const kept = untrack(() => ensure(key, server.find(key) ?? given))
    kept.isReplaced()
    return kept.bundle
  }

  function ensure(key: ServerKey, connection: ServerConnection) {
    const access = accessKey(connection.http)
    const old = bundles.get(key)
    if (old?.access === access) return old
    old?.dispose()
    const [isReplaced, setReplaced] = createSignal(false)
    const kept = createRoot((dispose): Kept => {
      const bundle = createServerCtx(connection, server.scope(key), server.projects.forServer(key))
      return { bundle, access, dispose, isReplaced, markReplaced: () => setReplaced(true) }
    }, owner)
    bundles.set(key, kept)
    old?.markReplaced()
    return kept
  }

  createComputed(() => {
    for (const connection of server.list()) ensure(ServerConnection.key(connection), connection)
  })

  // An effect, so that the views have let go of a bundle before it ends.
  createEffect(() => {
    const listed = new Set(server.list().map(ServerConnection.key))
    for (const [key, kept] of bundles) {
      if (listed.has(key)) continue
      bundles.delete(key)
      kept.dispose()
    }
  })

  createEffect(() => {
    for (const [key, status] of Object.entries(health)) {
      if (status?.healthy) bundles.get(key)?.bundle.sdk.retryNow()
    }
  })

  onCleanup(() => bundles.forEach((kept) => kept.dispose()))

  return { servers: { list: server.list, health }, settings: { server: createSettingsServer(server) }, ensureServerCtx }
}

/** The server whose settings are shown. */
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
