import type { WebContents } from "electron"

/** The browser's debugging protocol, which only one may open at a time. */
export async function withProtocol<Value>(page: WebContents, work: () => Promise<Value>) {
  const { debugger: protocol } = page
  const isOurs = !protocol.isAttached()
  if (isOurs) protocol.attach("1.3")
  try {
    return await work()
  } finally {
    if (isOurs && !page.isDestroyed() && protocol.isAttached()) protocol.detach()
  }
}

/** Tells whether the page still waits for data that it has asked for since. It shows its results only then. */
export const withRequests = <Value>(page: WebContents, work: (isWaiting: () => boolean) => Promise<Value>) =>
  withProtocol(page, async () => {
    const waiting = new Set<string>()
    const onMessage = (_event: unknown, method: string, { requestId, type }: { requestId: string; type?: string }) => {
      if (method === "Network.requestWillBeSent" && (type === "XHR" || type === "Fetch")) waiting.add(requestId)
      if (method === "Network.loadingFinished" || method === "Network.loadingFailed") waiting.delete(requestId)
    }
    page.debugger.on("message", onMessage)
    try {
      await page.debugger.sendCommand("Network.enable")
      return await work(() => waiting.size > 0)
    } finally {
      page.debugger.off("message", onMessage)
    }
  })
