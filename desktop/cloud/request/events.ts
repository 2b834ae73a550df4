// Reads server-sent events. These answers cost money, so a request is never repeated after an error.

import { createEventLines } from "#common/client/event-lines.ts"
import { parseJson } from "#common/json.ts"
import { withinDeadline } from "#desktop/cloud/deadline.ts"

export interface ServerEvent {
  /** "message" if the event has no name. */
  name: string
  data: string
  /** The event's number, in streams that have one. */
  id?: string | undefined
}

interface Limits {
  signal?: AbortSignal | undefined
  maxBytes?: number
  /** The error message for an answer with more bytes than `maxBytes`. */
  tooLarge?: string
  /** Also returns events without data if they have a name. */
  includeWithoutData?: boolean
}

const CUT_OFF = "Quorvel服务的回复在中途断开，内容不完整"

/** Yields the events with data, and with `includeWithoutData` also the others. The last event needs no empty line after it. */
export async function* serverEvents(
  body: ReadableStream<Uint8Array>,
  { signal, maxBytes = Infinity, tooLarge, includeWithoutData = false }: Limits = {}
): AsyncGenerator<ServerEvent, void> {
  const reader = body.getReader()
  const decoder = new TextDecoder()
  const events = createEventLines()
  const read = (lines: string[]) => eventOf(lines, includeWithoutData)
  const next = () => (signal ? withinDeadline(reader.read(), signal) : reader.read())
  let bytes = 0
  try {
    for (let chunk = await next(); !chunk.done; chunk = await next()) {
      bytes += chunk.value.byteLength
      if (bytes > maxBytes) throw new Error(tooLarge)
      yield* events.push(decoder.decode(chunk.value, { stream: true })).flatMap(read)
    }
    // Fails if the text ends inside a character.
    if (decoder.decode()) throw new Error(CUT_OFF)
    const last = read(events.rest())
    if (last.some(({ data }) => data.startsWith("{") && parseJson(data) === undefined)) throw new Error(CUT_OFF)
    yield* last
  } finally {
    // Cancelling a body that has failed rejects with the same error.
    reader.cancel().catch(() => {})
    reader.releaseLock()
  }
}

function eventOf(lines: string[], withoutData: boolean): ServerEvent[] {
  const field = (name: string) =>
    lines.flatMap((line) => (line.startsWith(`${name}:`) ? line.slice(name.length + 1).replace(/^ /, "") : []))
  const data = field("data")
  const name = field("event")[0]?.trim()
  const id = field("id")[0]?.trim()
  if (data.length === 0 && !(name && withoutData)) return []
  return [{ name: name || "message", data: data.join("\n"), ...(id && { id }) }]
}
