import type { WebContents } from "electron"
import { sleep } from "#desktop/browser/automation/wait.ts"
import { protocolOf } from "#desktop/workbench/view/protocol.ts"

/** The time limit for an answer of the page. Without it, the agent couldn't leave a page that hangs. */
const ANSWER_MS = 2000

/** Passes a function to `work` that returns whether the page is waiting for XHR or fetch requests. */
export async function withRequestTracking<Value>(
  page: WebContents,
  signal: AbortSignal,
  work: (isWaiting: () => boolean) => Promise<Value>
) {
  const protocol = protocolOf(page)
  const waiting = new Set<string>()
  const onMessage = (_event: unknown, method: string, { requestId, type }: { requestId: string; type?: string }) => {
    if (method === "Network.requestWillBeSent" && (type === "XHR" || type === "Fetch")) waiting.add(requestId)
    if (method === "Network.loadingFinished" || method === "Network.loadingFailed") waiting.delete(requestId)
  }
  protocol.on("message", onMessage)
  try {
    // A new tab answers only after its first navigation has started.
    const limitMs = page.getURL() ? ANSWER_MS : 0
    await Promise.race([protocol.sendCommand("Network.enable"), sleep(limitMs, signal)])
    return await work(() => waiting.size > 0)
  } finally {
    protocol.off("message", onMessage)
    // Fails if the page was closed meanwhile, which also ends the events.
    protocol.sendCommand("Network.disable").catch(() => {})
  }
}
