import { type Accessor, createMemo } from "solid-js"
import { wslServerID, type WslServersState } from "#common/bridge/wsl.ts"
import { createDelayedPending } from "#renderer/kit/display/loader.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useWslServers } from "#renderer/platform/wsl.ts"
import { LOCAL_SERVER_KEY, ServerConnection, type ServerKey } from "#renderer/sync/server/connection.ts"

/** Returns the agent servers in WSL that have started. */
export const readyWslConnections = (state: WslServersState | undefined, label = "WSL"): ServerConnection[] =>
  (state?.servers ?? []).flatMap(({ config: { distro }, runtime }) => {
    if (runtime.kind !== "ready") return []
    const { url, username, password } = runtime
    const http = { url, ...(username !== null && { username }), ...(password !== null && { password }) }
    return { type: "sidecar", variant: "wsl", displayName: distro, label, distro, http }
  })

/** After this time, the window opens with the local server instead. A Linux distribution can be slow to start. */
const START_LIMIT_MS = 10_000

/** The server with which a window opens. It never changes again, because that would rebuild the whole page. */
export function createStartServer(chosen: Accessor<ServerKey | null | undefined>) {
  const wsl = useWslServers()
  const hasWaited = createDelayedPending(() => chosen() !== undefined, START_LIMIT_MS)
  return createMemo<ServerKey | undefined>((decided) => {
    const key = chosen()
    return decided ?? (key === undefined || wsl.isLoading ? undefined : startServerKey(key, wsl.data, hasWaited()))
  })
}

/** Returns the chosen server if it is running, undefined while it is starting, or else the local server. */
export function startServerKey(chosen: ServerKey | null, state: WslServersState | undefined, hasWaited: boolean) {
  if (!chosen?.startsWith(wslServerID(""))) return chosen ?? LOCAL_SERVER_KEY
  const runtime = state?.servers.find(({ config }) => config.id === chosen)?.runtime.kind
  if (runtime === "ready") return chosen
  return runtime === undefined || runtime === "failed" || hasWaited ? LOCAL_SERVER_KEY : undefined
}

/** Returns a function that restarts a server. For any server outside of WSL, it restarts the application. */
export function useServerRestart() {
  const platform = usePlatform()
  return (server: ServerConnection | undefined) =>
    platform.wslServers && server?.type === "sidecar" && server.variant === "wsl"
      ? platform.wslServers.startServer(ServerConnection.key(server))
      : platform.restart()
}
