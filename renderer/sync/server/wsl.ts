import { type Accessor, createMemo } from "solid-js"
import { wslServerID, type WslServersState } from "#common/bridge/wsl.ts"
import { createDelayedPending } from "#renderer/kit/display/loader.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useWslServers } from "#renderer/platform/wsl.ts"
import { LOCAL_SERVER_KEY, ServerConnection, type ServerKey } from "#renderer/sync/server/connection.ts"

/** The connections to the agent servers inside Linux distributions, as far as those have started. */
export const readyWslConnections = (state: WslServersState | undefined, label = "WSL"): ServerConnection[] =>
  (state?.servers ?? []).flatMap(({ config: { distro }, runtime }) => {
    if (runtime.kind !== "ready") return []
    const { url, username, password } = runtime
    const http = { url, ...(username !== null && { username }), ...(password !== null && { password }) }
    return { type: "sidecar", variant: "wsl", displayName: distro, label, distro, http }
  })

/** A distribution is slow to start, and the user may want to work on this computer meanwhile. */
const START_LIMIT_MS = 10_000

/** The server that a window begins with. It stays the same from then on, as another would build the whole page anew. */
export function createStartServer(chosen: Accessor<ServerKey | null | undefined>) {
  const wsl = useWslServers()
  const hasWaited = createDelayedPending(() => chosen() !== undefined, START_LIMIT_MS)
  return createMemo<ServerKey | undefined>((decided) => {
    const key = chosen()
    return decided ?? (key === undefined || wsl.isLoading ? undefined : startServerKey(key, wsl.data, hasWaited()))
  })
}

/** The one that the user has chosen for it, if that runs. Nothing while it is worth waiting for. */
export function startServerKey(chosen: ServerKey | null, state: WslServersState | undefined, hasWaited: boolean) {
  if (!chosen?.startsWith(wslServerID(""))) return chosen ?? LOCAL_SERVER_KEY
  const runtime = state?.servers.find(({ config }) => config.id === chosen)?.runtime.kind
  if (runtime === "ready") return chosen
  return runtime === undefined || runtime === "failed" || hasWaited ? LOCAL_SERVER_KEY : undefined
}

/** For a server that no longer answers: that of a distribution is started again by itself, the app's own with the app. */
export function useServerRestart() {
  const platform = usePlatform()
  return (server: ServerConnection | undefined) =>
    platform.wslServers && server?.type === "sidecar" && server.variant === "wsl"
      ? platform.wslServers.startServer(ServerConnection.key(server))
      : platform.restart()
}
