import { type BrowserBridge, createBrowserBridge, type RunCommand } from "#desktop/browser/bridge/bridge.ts"
import { logFailure } from "#desktop/shell/log/log.ts"

/** Answers at once. Should the listener fail, the agent has no browser tool, and everything else works. */
export function startBrowserBridge(run: RunCommand<Electron.BrowserWindow>) {
  let bridge: BrowserBridge | undefined
  const started = createBrowserBridge(run).then(
    (made) => void (bridge = made),
    logFailure("research-browser", "failed to start the bridge")
  )
  return {
    started,
    /** For the agent server, once it has started. */
    environment: (): Record<string, string> =>
      bridge ? { QUORVEL_BROWSER_URL: bridge.endpoint, QUORVEL_BROWSER_TOKEN: bridge.token } : {},
    claim: (window: Electron.BrowserWindow, id: string) => bridge?.claim(window, id) ?? false,
    opening: (window: Electron.BrowserWindow) => bridge?.opening(window),
    close: () => bridge?.close()
  }
}
