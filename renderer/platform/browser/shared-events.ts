// Browsers allow six connections per server for all tabs together, so the tabs share one for its events.

import type { StreamEnd, StreamMessage, StreamRequest } from "#renderer/platform/browser/shared-events-worker.ts"

/** Chrome on Android has no shared workers, and browsers that deny storage deny them too. */
let canShare = true

/** Fetches an event stream, which never ends by itself. Cancel the response body when the stream has become silent. */
export async function fetchEvents(request: Request) {
  const worker = canShare && openWorker()
  return worker ? new Response(readThroughWorker(worker, request)) : fetch(request)
}

function openWorker() {
  try {
    return new SharedWorker(new URL("./shared-events-worker.ts", import.meta.url), { type: "module", name: "events" })
  } catch (error) {
    console.warn("Each tab reads the events by itself", error)
    canShare = false
    return undefined
  }
}

function readThroughWorker(worker: SharedWorker, { url, headers }: Request) {
  const { port } = worker
  const page = new AbortController()

  function stopReading(end: StreamEnd) {
    page.abort()
    port.postMessage(end)
    port.close()
  }

  return new ReadableStream<Uint8Array<ArrayBuffer>>({
    start(controller) {
      function fail(reason: string) {
        stopReading("left")
        controller.error(new TypeError(reason))
      }
      port.onmessage = ({ data }: MessageEvent<StreamMessage>) => {
        if (data instanceof Uint8Array) controller.enqueue(data)
        else fail(data)
      }
      worker.onerror = () => {
        canShare = false
        fail("The browser refused a shared worker")
      }
      // The worker isn't notified when a tab closes. A tab that is restored from the back/forward cache connects again.
      window.addEventListener("pagehide", () => fail("The page was left"), { signal: page.signal })
      port.postMessage({ url, headers: [...headers] } satisfies StreamRequest)
    },
    cancel: () => stopReading("silent")
  })
}
