// Normalises streams of the two protocols that many servers imitate, before a toolkit package parses them.

import { type JsonRecord, parseJson } from "#common/json.ts"
import { joinChunks, makeChunkNormalizer } from "#server/llm/protocol/chat-compatibility.ts"
import { joinDeltas, normalizeEvent } from "#server/llm/protocol/messages-event.ts"
import { serverSentEvents } from "#server/llm/transport/server-sent-events.ts"

interface Standard {
  /** Returns undefined for an event without content. */
  readonly read: (event: unknown) => JsonRecord | undefined
  /** Joins two events if both contain only text of the same kind. Returns undefined otherwise. */
  readonly join: (earlier: JsonRecord, later: JsonRecord) => JsonRecord | undefined
}

function standardAt(url: string): Standard | undefined {
  const { pathname = "" } = URL.parse(url) ?? {}
  if (pathname.endsWith("/chat/completions")) return { read: makeChunkNormalizer(), join: joinChunks }
  return pathname.endsWith("/messages") ? { read: normalizeEvent, join: joinDeltas } : undefined
}

export const withStandardEvents =
  (send: typeof fetch): typeof fetch =>
  async (input, init) => {
    const response = await send(input, init)
    // Checks the request, because some servers send the wrong content type.
    const isStream = response.ok && /"stream":true/.test(String(init?.body))
    const standard = standardAt(String(input))
    if (!isStream || standard === undefined || response.body === null) return response
    return new Response(response.body.pipeThrough(makeStandardizer(standard)), response)
  }

/** How long to wait for the server to close the connection after the answer. The packages wait until it is closed. */
const closingMs = 250

function makeStandardizer({ read, join }: Standard) {
  let pendingText = ""
  /**
   * The last event, which the next text may still join. A package needs as much time for one word as for a whole page.
   */
  let pendingEvent: JsonRecord | undefined
  let lastType: unknown
  let closeTimer: NodeJS.Timeout | undefined
  const { push, end } = serverSentEvents((frame) => {
    const sent = parseJson(frame)
    // Invalid JSON is passed on, so that the package reports it.
    if (sent === undefined) {
      writePendingEvent()
      pendingText += `data: ${frame}\n\n`
      return
    }
    const event = read(sent)
    if (event === undefined) return
    const joined = pendingEvent && join(pendingEvent, event)
    if (joined === undefined) writePendingEvent()
    pendingEvent = joined ?? event
  })
  const writePendingEvent = () => {
    if (pendingEvent === undefined) return
    lastType = pendingEvent["type"]
    // Some packages read the event name in addition to the data.
    if (typeof lastType === "string") pendingText += `event: ${lastType}\n`
    pendingText += `data: ${JSON.stringify(pendingEvent)}\n\n`
    pendingEvent = undefined
  }
  const sendPending = (output: TransformStreamDefaultController<Uint8Array>) => {
    writePendingEvent()
    if (pendingText !== "") output.enqueue(Buffer.from(pendingText))
    pendingText = ""
  }
  return new TransformStream<Uint8Array, Uint8Array>({
    transform(bytes, output) {
      const canFollow = push(bytes)
      sendPending(output)
      if (!canFollow || lastType === "message_stop") closeTimer ??= setTimeout(() => output.terminate(), closingMs)
    },
    flush(output) {
      clearTimeout(closeTimer)
      end?.()
      writePendingEvent()
      // Some servers end the stream without this event.
      if (lastType === "message_delta") pendingText += 'event: message_stop\ndata: {"type":"message_stop"}\n\n'
      sendPending(output)
    }
  })
}
