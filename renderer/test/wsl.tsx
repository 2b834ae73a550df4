// The main process's view of one agent server in a distribution, which a test pushes to the page.

import { QueryClient, QueryClientProvider } from "@tanstack/solid-query"
import type { ParentProps } from "solid-js"
import type { DesktopApi } from "#common/bridge.ts"
import type { WslServerRuntime, WslServersEvent, WslServersState } from "#common/bridge/wsl.ts"
import { WslServersProvider } from "#renderer/platform/wsl.ts"
import { createTestPlatform } from "./platform.tsx"

export const ubuntu = { id: "wsl:Ubuntu", distro: "Ubuntu" }

export const withServers = (...runtimes: WslServerRuntime[]): WslServersState => ({
  installed: [],
  online: [],
  distroProbes: {},
  kestruneChecks: {},
  pendingRestart: false,
  servers: runtimes.map((runtime) => ({ config: ubuntu, runtime })),
  job: null
})

/** Options for `mount`, and the way to push another state. */
export function onWindows(members: Partial<DesktopApi["wslServers"]>) {
  let tell = (_event: WslServersEvent) => {}
  const subscribe = (listener: typeof tell) => ((tell = listener), () => {})
  const wslServers = { subscribe, ...members } as DesktopApi["wslServers"]
  return {
    push: (...runtimes: WslServerRuntime[]) => tell({ type: "state", state: withServers(...runtimes) }),
    platform: createTestPlatform({ os: "windows", wslServers }),
    wrapper: (props: ParentProps) => (
      <QueryClientProvider client={new QueryClient()}>
        <WslServersProvider>{props.children}</WslServersProvider>
      </QueryClientProvider>
    )
  }
}
