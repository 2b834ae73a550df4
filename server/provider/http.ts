// How long requests to model providers may take.

import { isRecord, type JsonRecord, parseJson } from "#common/json.ts"
import { ledAway, noStream, streamError, tookTooLong, webPage } from "#server/llm/call-error.ts"
import { failureIn } from "#server/llm/protocol/reported-failure.ts"
import { maskSecrets } from "#server/llm/secret-text.ts"
import { HeaderTimeoutError, ResponseStreamError } from "#server/provider/error.ts"
import { send } from "#server/runtime/send.ts"
import { longestDelayMs } from "#server/runtime/signal.ts"

/** Of a provider's options. Limits are in milliseconds; false means as long as it takes. */
interface Sending {
  /** The whole request; without it there is no such limit. */
  readonly timeout?: number | false | null
  readonly headerTimeout?: number | false
  /** Between two pieces of a streamed answer. */
  readonly chunkTimeout?: number | false
  readonly fetch?: unknown
}

/** A provider's own way of sending, where its options have one. */
export const fetchOverride = (options: Sending) =>
  typeof options.fetch === "function" ? (options.fetch as typeof fetch) : undefined

const patienceMs = 300_000

/** A fetch function that keeps the limits. */
export const limitedFetch =
  ({ timeout, headerTimeout = patienceMs, chunkTimeout = patienceMs, ...options }: Sending): typeof fetch =>
  async (input, init) => {
    const own = new AbortController()
    /** Ends the request after a time; what it returns calls that off. */
    const limit = (ms: number | false | null | undefined, reason: (ms: number) => Error) => {
      if (typeof ms !== "number") return () => {}
      let isMet = false
      // When the machine has slept, the timer comes before the data that was there in time.
      const end = () => setImmediate(() => isMet || own.abort(reason(ms)))
      const timer = setTimeout(end, Math.min(ms, longestDelayMs)).unref()
      return () => {
        isMet = true
        clearTimeout(timer)
      }
    }

    limit(timeout, tookTooLong)
    const hasAnswered = limit(headerTimeout, (ms) => new HeaderTimeoutError(ms))
    const signal = init?.signal ? AbortSignal.any([init.signal, own.signal]) : own.signal
    const response = await (fetchOverride(options) ?? sendAsAddressed)(input, { ...init, signal }).finally(hasAnswered)

    const type = response.headers.get("content-type") ?? ""
    const isAskedFor = response.ok && /"stream":true/.test(String(init?.body))
    const isNamed = /event-?stream/.test(type)
    // Servers that give no type of their own send their answers as web pages too.
    const mayBePage = response.ok && type.includes("text/html")
    if (response.body === null || !(isAskedFor || isNamed || mayBePage)) return response
    const silenceMs = chunkTimeout !== false && chunkTimeout > 0 && chunkTimeout
    const body = watched(response.body, own.signal, () => limit(silenceMs, () => new ResponseStreamError()))
    const stream = new Response(body, response)
    if (isNamed) return stream
    const begun = (await firstChunk(stream)).trimStart()
    if (mayBePage && /^(<|$)/.test(begun)) {
      own.abort()
      throw webPage(String(input))
    }
    // Some servers only give their stream the wrong name.
    if (!isAskedFor || !begun.startsWith("{")) return stream
    const text = await stream.text()
    const reply = parseJson(text)
    if (isRecord(reply) && Array.isArray(reply["choices"]) && reply["choices"].length > 0) return inOnePiece(reply)
    const headers = Object.fromEntries(new Headers(init?.headers))
    const told = maskSecrets(text, { url: String(input), headers })
    const refusal = parseJson(told)
    const failure = isRecord(refusal) ? failureIn(refusal) : undefined
    throw failure === undefined ? noStream(String(input), told) : streamError({ error: failure })
  }

/** Fetch would follow to any server, with every header but "Authorization", and make the request a GET on the way. */
const sendAsAddressed: typeof fetch = async (input, init) => {
  let url = new URL(String(input))
  for (let redirects = 0; ; redirects++) {
    const response = await send(url, { ...init, redirect: "manual" })
    const next = response.headers.get("location")
    if (![301, 302, 307, 308].includes(response.status) || next === null || redirects === 5) return response
    await response.body?.cancel()
    const target = new URL(next, url)
    const isSecured = url.protocol === "http:" && target.protocol === "https:" && target.hostname === url.hostname
    if (target.origin !== url.origin && !isSecured) throw ledAway(url.href, target.host)
    url = target
  }
}

/** The stream of an answer that has come as a whole: some gateways can't stream. */
export const inOnePiece = (reply: JsonRecord) =>
  new Response(`data: ${JSON.stringify(reply)}\n\ndata: [DONE]\n\n`, {
    headers: { "content-type": "text/event-stream" }
  })

/** Each read runs under a limit. The signal ends it also where a plugin's fetch has not passed the signal on. */
function watched(body: ReadableStream<Uint8Array>, signal: AbortSignal, limit: () => () => void) {
  const reader = body.getReader()
  signal.addEventListener("abort", () => reader.cancel(signal.reason).catch(() => {}))
  return new ReadableStream<Uint8Array>({
    async pull(controller) {
      const { done, value } = await reader.read().finally(limit())
      signal.throwIfAborted()
      if (done) controller.close()
      else controller.enqueue(value)
    },
    cancel: (reason) => reader.cancel(reason)
  })
}

/** Leaves the body as it is. */
async function firstChunk(response: Response) {
  const reader = response.clone().body?.getReader()
  const chunk = await reader?.read()
  // This settles only with the other reader, who also hears of every failure.
  reader?.cancel().catch(() => {})
  return new TextDecoder().decode(chunk?.value)
}
