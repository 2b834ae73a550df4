// Answers in the two protocols that many servers copy, put right before a package of the toolkit reads them.

import { type JsonRecord, parseJson } from "#common/json.ts"
import { joinChunks, standardChunks } from "#server/llm/protocol/chat-chunk.ts"
import { joinDeltas, standardEvent } from "#server/llm/protocol/messages-event.ts"
import { serverSentEvents } from "#server/llm/transport/server-sent-events.ts"

interface Standard {
  /** Gives nothing for an event that says nothing. */
  readonly read: (event: unknown) => JsonRecord | undefined
  /** Two events as one, if both tell nothing but words of the same kind. */
  readonly join: (earlier: JsonRecord, later: JsonRecord) => JsonRecord | undefined
}

function standardAt(url: string): Standard | undefined {
  const { pathname = "" } = URL.parse(url) ?? {}
  if (pathname.endsWith("/chat/completions")) return { read: standardChunks(), join: joinChunks }
  return pathname.endsWith("/messages") ? { read: standardEvent, join: joinDeltas } : undefined
}

export const withStandardEvents =
  (send: typeof fetch): typeof fetch =>
  async (input, init) => {
    const response = await send(input, init)
    // Not every server gives its stream the right type.
    const isStream = response.ok && /"stream":true/.test(String(init?.body))
    const standard = standardAt(String(input))
    if (!isStream || standard === undefined || response.body === null) return response
    return new Response(response.body.pipeThrough(standardised(standard)), response)
  }

/** What a server may take to close an answer that is over. The packages wait for it. */
const closingMs = 250

function standardised({ read, join }: Standard) {
  let told = ""
  /** The last event that has arrived. The next words may join it: a package works as long on a word as on a page. */
  let held: JsonRecord | undefined
  let lastType: unknown
  let late: NodeJS.Timeout | undefined
  const { push, end } = serverSentEvents((frame) => {
    const sent = parseJson(frame)
    // A frame that is no JSON is for the package to refuse.
    if (sent === undefined) {
      release()
      told += `data: ${frame}\n\n`
      return
    }
    const event = read(sent)
    if (event === undefined) return
    const joined = held && join(held, event)
    if (joined === undefined) release()
    held = joined ?? event
  })
  const release = () => {
    if (held === undefined) return
    lastType = held["type"]
    // Some packages go by the name beside the data.
    if (typeof lastType === "string") told += `event: ${lastType}\n`
    told += `data: ${JSON.stringify(held)}\n\n`
    held = undefined
  }
  const tell = (output: TransformStreamDefaultController<Uint8Array>) => {
    release()
    if (told !== "") output.enqueue(Buffer.from(told))
    told = ""
  }
  return new TransformStream<Uint8Array, Uint8Array>({
    transform(bytes, output) {
      const canFollow = push(bytes)
      tell(output)
      if (!canFollow || lastType === "message_stop") late ??= setTimeout(() => output.terminate(), closingMs)
    },
    flush(output) {
      clearTimeout(late)
      end?.()
      release()
      // Some servers take the reason for the end to be the end.
      if (lastType === "message_delta") told += 'event: message_stop\ndata: {"type":"message_stop"}\n\n'
      tell(output)
    }
  })
}
