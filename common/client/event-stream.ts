// Reads server-sent events, and reconnects after a failure.

import { createEventLines } from "#common/client/event-lines.ts"

interface StreamEvent {
  readonly data: unknown
  readonly event: string | undefined
  readonly id: string | undefined
  /** The delay before the first retry, in milliseconds. */
  readonly retry: number
}

export interface EventStreamOptions {
  /** Aborting the signal ends the stream. */
  readonly signal?: AbortSignal | null | undefined
  /** Also called for events without data. */
  readonly onSseEvent?: (event: StreamEvent) => void
  /** Called for every failure. The reader of the stream gets none of them. */
  readonly onSseError?: (error: unknown) => void
  readonly sseDefaultRetryDelay?: number
  readonly sseMaxRetryDelay?: number
  readonly sseMaxRetryAttempts?: number
  readonly sseSleepFn?: (ms: number) => Promise<void>
  readonly responseValidator?: (data: unknown) => unknown
  readonly responseTransformer?: (data: unknown) => unknown
}

/** Connects when the first event is read. If the server closes the stream, it isn't opened again. */
export async function* readEventStream(
  connect: (headers: Readonly<Record<string, string>>) => Promise<Response>,
  options: EventStreamOptions
): AsyncGenerator<unknown, void> {
  const { signal, sseMaxRetryDelay = 30_000, sseMaxRetryAttempts = Infinity } = options
  const { sseSleepFn = (ms: number) => sleep(ms, signal) } = options
  let retry = options.sseDefaultRetryDelay ?? 3000
  let id: string | undefined

  for (let attempt = 1; signal?.aborted !== true; attempt++) {
    try {
      const response = await connect(id === undefined ? {} : { "Last-Event-ID": id })
      for await (const lines of readEvents(await bodyOf(response), signal)) {
        const valuesOf = (name: string) =>
          lines.flatMap((line) => (line.startsWith(`${name}:`) ? line.slice(name.length + 1).trimStart() : []))
        const texts = valuesOf("data")
        const delay = Number.parseInt(valuesOf("retry").at(-1) ?? "", 10)
        id = valuesOf("id").at(-1) ?? id
        retry = Number.isNaN(delay) ? retry : delay
        const data = texts.length === 0 ? undefined : await payloadOf(texts.join("\n"), options)
        options.onSseEvent?.({ data, event: valuesOf("event").at(-1), id, retry })
        if (texts.length > 0) yield data
      }
      return
    } catch (error) {
      options.onSseError?.(error)
      if (attempt >= sseMaxRetryAttempts) return
      await sseSleepFn(Math.min(retry * 2 ** (attempt - 1), sseMaxRetryDelay))
    }
  }
}

async function bodyOf({ ok, status, statusText, body }: Response) {
  if (ok && body !== null) return body
  await body?.cancel()
  throw new Error(ok ? "No body in SSE response" : `SSE failed: ${status} ${statusText}`)
}

/**
 * Yields the lines of each event once it is complete. An unfinished event is dropped, and requested again after
 * reconnecting.
 */
async function* readEvents(body: ReadableStream<Uint8Array>, signal: AbortSignal | null | undefined) {
  const reader = body.getReader()
  // Cancelling a failed body rejects with the same failure, which was already reported.
  const cancel = () => void reader.cancel().catch(() => {})
  const decoder = new TextDecoder()
  const events = createEventLines()

  signal?.addEventListener("abort", cancel)
  try {
    while (signal?.aborted !== true) {
      const { done, value } = await reader.read()
      if (done) return
      yield* events.push(decoder.decode(value, { stream: true }))
    }
  } catch (error) {
    if (signal?.aborted !== true) throw error
  } finally {
    signal?.removeEventListener("abort", cancel)
    cancel()
  }
}

async function payloadOf(text: string, { responseValidator, responseTransformer }: EventStreamOptions) {
  let data: unknown
  try {
    data = JSON.parse(text)
  } catch {
    return text
  }
  await responseValidator?.(data)
  return responseTransformer === undefined ? data : responseTransformer(data)
}

/** Resolves early, without an error, when the signal is aborted. */
export const sleep = (ms: number, signal: AbortSignal | null | undefined) =>
  new Promise<void>((resolve) => {
    const wake = () => {
      clearTimeout(timer)
      signal?.removeEventListener("abort", wake)
      resolve()
    }
    const timer = setTimeout(wake, signal?.aborted === true ? 0 : ms)
    signal?.addEventListener("abort", wake)
  })
