// Answers in Chat Completions, put right before a package of the toolkit reads them.

import { parseJson } from "#common/json.ts"
import { standardChunk } from "#server/llm/protocol/chat-chunk.ts"
import { serverSentEvents } from "#server/llm/transport/server-sent-events.ts"

export const withStandardChunks =
  (send: typeof fetch): typeof fetch =>
  async (input, init) => {
    const response = await send(input, init)
    const isStream = response.ok && /event-?stream/.test(response.headers.get("content-type") ?? "")
    if (!isStream || !/\/chat\/completions(\?|$)/.test(String(input)) || response.body === null) return response
    return new Response(response.body.pipeThrough(standardised()), response)
  }

/** What a server may take to close an answer that is over. The packages wait for it. */
const closingMs = 250

const standardised = () => {
  let told = ""
  let late: NodeJS.Timeout | undefined
  const { push, end } = serverSentEvents((frame) => {
    const chunk = parseJson(frame)
    told += `data: ${chunk === undefined ? frame : JSON.stringify(standardChunk(chunk))}\n\n`
  })
  const tell = (output: TransformStreamDefaultController<Uint8Array>) => {
    if (told !== "") output.enqueue(Buffer.from(told))
    told = ""
  }
  return new TransformStream<Uint8Array, Uint8Array>({
    transform(bytes, output) {
      const canFollow = push(bytes)
      tell(output)
      if (!canFollow) late ??= setTimeout(() => output.terminate(), closingMs)
    },
    flush(output) {
      clearTimeout(late)
      end?.()
      tell(output)
    }
  })
}
