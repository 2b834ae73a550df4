import type { WebContents } from "electron"
import { sleep } from "#desktop/browser/automation/wait.ts"
import { protocolOf } from "#desktop/workbench/view/protocol.ts"

/** A page that hangs answers nothing, and must still be left for another one. */
const ANSWER_MS = 2000

/** Tells whether the page still waits for data that it has asked for since. It shows its results only then. */
export async function withRequests<Value>(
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
    await Promise.race([protocol.sendCommand("Network.enable"), sleep(ANSWER_MS, signal)])
    return await work(() => waiting.size > 0)
  } finally {
    protocol.off("message", onMessage)
    // It fails with a page that the command has closed, and then nothing is told any more.
    protocol.sendCommand("Network.disable").catch(() => {})
  }
}
