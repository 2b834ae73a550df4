/*
 * Runs the switching of MCP servers and tells the rows which changes are under way. A toggle
 * records its change, sends the request, offers a sign-in page if one is needed, and removes the
 * record at the end. The rows combine these records with the synchronized status.
 */
import { createSignal } from "solid-js"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { dismissToast, showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

/** Switches the directory's MCP servers on and off independently. One that is still connecting can be switched off. */
export function useMcpToggle() {
  const sync = useSync()
  const withSignInPage = useSignInPage()
  const report = useRequestFailure()
  // A server can have two entries: one that still connects and a later one that switches it off.
  // The latest counts.
  const [runningChanges, setRunningChanges] = createSignal<readonly { name: string; turnsOff: boolean }[]>([])
  const statusOf = (name: string) => sync().data.mcp[name]?.status
  const latestChange = (name: string) => runningChanges().findLast((change) => change.name === name)
  const isBusy = (name: string) => latestChange(name) !== undefined && statusOf(name) !== "pending"

  async function toggle(name: string) {
    if (isBusy(name)) return
    // The direction is fixed before the request, because the status may change while it runs.
    const change = { name, turnsOff: ["connected", "pending"].includes(statusOf(name) ?? "") }
    setRunningChanges((changes) => [...changes, change])
    // A failure is caught here, so that the record is still removed afterwards.
    await withSignInPage(name, sync().mcp.toggle(name)).catch(report)
    // Compares the object, not the name, so that an earlier change of the same server keeps its
    // entry.
    setRunningChanges((changes) => changes.filter((other) => other !== change))
  }

  return { toggle, isBusy, isConnecting: (name: string) => latestChange(name)?.turnsOff === false }
}

/** The agent server opens the sign-in page itself. If it has no browser, a toast offers the page to the user. */
function useSignInPage() {
  const sdk = useSDK()
  const { openExternal } = usePlatform()
  const { t } = useLanguage()

  return async (name: string, signIn: Promise<void>) => {
    let toast: number | undefined
    const stopListening = sdk().event.on("mcp.browser.open.failed", ({ properties: { mcpName, url } }) => {
      // Several sign-ins may run at once, each with its own listener.
      if (mcpName !== name) return
      const open = { label: t("mcp.auth.open"), onClick: () => openExternal(url), dismiss: false }
      toast = showToast({ title: t("mcp.auth.noBrowser", { server: name }), persistent: true, actions: [open] })
    })
    // Also cleans up after a failed sign-in, whose error still reaches the caller.
    await signIn.finally(() => {
      stopListening()
      if (toast !== undefined) dismissToast(toast)
    })
  }
}
