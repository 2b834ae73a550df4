// Simulates the main process on Windows with WSL, which pushes its state to the page.

import { QueryClient, QueryClientProvider } from "@tanstack/solid-query"
import type { ParentProps } from "solid-js"
import { vi } from "vitest"
import type { DesktopApi } from "#common/bridge/bridge.ts"
import type { WslServerRuntime, WslServersEvent, WslServersState } from "#common/bridge/wsl.ts"
import { WslServersProvider } from "#renderer/platform/wsl.ts"
import { createTestPlatform } from "#renderer/test/platform.tsx"

export const ubuntu = { id: "wsl:Ubuntu", distro: "Ubuntu" }

/**
 * Makes one server per runtime, all with the config of `ubuntu` and so with the same id. Without
 * arguments, the state has no servers. It has no `runtime` of WSL itself, as if that hadn't been
 * checked.
 */
export const withServers = (...runtimes: WslServerRuntime[]): WslServersState => ({
  installed: [],
  online: [],
  distroProbes: {},
  kestruneChecks: {},
  pendingRestart: false,
  servers: runtimes.map((runtime) => ({ config: ubuntu, runtime })),
  job: null
})

/** Returns options for `mount`, and functions that push another state. */
export function simulateWindows(members: Partial<DesktopApi["wslServers"]>) {
  // Does nothing until the page subscribes, so a state that is told earlier is lost. There is one
  // listener: a later subscription replaces it, and unsubscribing leaves it in place.
  let listener = (_event: WslServersEvent) => {}
  const subscribe = (given: typeof listener) => ((listener = given), () => {})
  const tell = (state: WslServersState) => listener({ type: "state", state })
  // `members` come last, so a test can replace `subscribe` too. The cast allows a test to give
  // only the operations that it needs.
  const wslServers = { subscribe, ...members } as DesktopApi["wslServers"]
  return {
    tell,
    // Replaces the whole state, so lists of distributions that were told before become empty.
    push: (...runtimes: WslServerRuntime[]) => tell(withServers(...runtimes)),
    platform: createTestPlatform({ os: "windows", wslServers }),
    // A new client for each mounted wrapper keeps cached results of one test out of the next.
    wrapper: (props: ParentProps) => (
      <QueryClientProvider client={new QueryClient()}>
        <WslServersProvider>{props.children}</WslServersProvider>
      </QueryClientProvider>
    )
  }
}

/**
 * "Ubuntu-24.04" is both installed and offered online, and "Old" still has WSL version 1, so a
 * test can check how the page treats these cases.
 */
export const WORKING_WSL: WslServersState = {
  ...withServers(),
  runtime: { available: true, version: "WSL 2", error: null },
  installed: [
    { name: "Ubuntu-24.04", version: 2, isDefault: true },
    { name: "Old", version: 1, isDefault: false }
  ],
  online: ["Ubuntu", "Ubuntu-24.04", "Debian"].map((name) => ({ name, label: name }))
}

interface Faults {
  /** The result of checking WSL itself. */
  runtime?: WslServersState["runtime"]
  /** The reason why distributions can't be checked. */
  failure?: string
  /** The lists of distributions are loaded when this resolves. */
  listing?: Promise<void>
}

/** Performs the page's requests. Every distribution has a compatible agent server. */
export function createTestWsl(initial: WslServersState, faults: Faults = {}) {
  const { runtime = WORKING_WSL.runtime, failure = "", listing } = faults
  let state = initial
  // Stores the state before telling it, so `getState` and the event agree. The merge is shallow: a
  // given field replaces the old one entirely. `page` is declared further down, which works
  // because nothing calls `set` before that.
  const set = (change: Partial<WslServersState>) => page.tell((state = { ...state, ...change }))
  // Shared by all distributions. The name is only in the key under which a probe or check is
  // stored; the field itself stays empty.
  const probe = { name: "", canExecute: true, hasBash: true, hasCurl: true, error: null }
  const found = { version: "1.0.0", expectedVersion: "1.0.0", matchesDesktop: true, error: null }
  const check = { distro: "", resolvedPath: "/usr/bin/kestrune", ...found }
  const api = {
    getState: async () => state,
    probeRuntime: async () => set({ ...(runtime && { runtime }) }),
    async refreshDistros() {
      // Keeps the refresh pending for as long as a test wants to see the page loading. Without
      // `listing`, it continues at once.
      await listing
      set({ distroProbes: {}, kestruneChecks: {} })
    },
    installWsl: vi.fn(async () => set({ pendingRestart: true })),
    installDistro: vi.fn(async (name: string) =>
      set({ installed: [...state.installed, { name, version: 2, isDefault: false }] })
    ),
    probeAddable: vi.fn(async (names: string[]) => {
      // Has the form in which Electron reports an error of the main process, so the page must find
      // the reason behind this prefix.
      if (failure) throw new Error(`Error invoking remote method 'wsl-servers-probe-addable': Error: ${failure}`)
      // Both records are replaced, not extended: probing "Debian" after "Ubuntu" leaves only the
      // results for "Debian".
      set({
        distroProbes: Object.fromEntries(names.map((name) => [name, probe])),
        kestruneChecks: Object.fromEntries(names.map((name) => [name, check]))
      })
    }),
    addServer: vi.fn(async (distro: string) => ({ id: `wsl:${distro}`, distro })),
    removeServer: vi.fn(async (id: string) => set({ servers: state.servers.filter(({ config }) => config.id !== id) })),
    startServer: vi.fn(async () => {})
  }
  const page = simulateWindows(api)
  return { ...page, api, set }
}
