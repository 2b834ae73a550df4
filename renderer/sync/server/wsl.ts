import type { WslServersState } from "#common/bridge/wsl.ts"
import type { ServerConnection } from "./connection.ts"

/** The connections to the agent servers inside Linux distributions, as far as those have started. */
export const readyWslConnections = (state: WslServersState | undefined, label = "WSL"): ServerConnection[] =>
  (state?.servers ?? []).flatMap(({ config: { distro }, runtime }) => {
    if (runtime.kind !== "ready") return []
    const { url, username, password } = runtime
    const http = { url, ...(username !== null && { username }), ...(password !== null && { password }) }
    return { type: "sidecar", variant: "wsl", displayName: distro, label, distro, http }
  })
