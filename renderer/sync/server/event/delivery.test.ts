/*
 * Tests the way of events from the stream to the listeners, and how the stream and ordinary
 * requests affect each other through the link. The stream gets a `fetch` of its own, and the link
 * a separate send function, so that either side can hang or answer alone. Most tests use fake
 * timers to step just past a time limit. Tests that subscribe end the subscription by aborting its
 * lifetime signal.
 */
import { afterEach, expect, onTestFinished, test, vi } from "vitest"
import { createEmitter } from "#renderer/sync/server/event/emitter.ts"
import type { QueuedEvent } from "#renderer/sync/server/event/event.ts"
import { createLink } from "#renderer/sync/server/event/link.ts"
import { createEventQueue } from "#renderer/sync/server/event/queue.ts"
import { subscribe } from "#renderer/sync/server/event/subscription.ts"

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const server = { url: "http://server.test" }
const event: QueuedEvent = { directory: "global", payload: { id: "e", type: "lsp.updated", properties: {} } }

test("a hidden window gets its events even if no timer runs", async () => {
  // With `hidden` true, the queue posts a message instead of starting a timer. The fake clock is
  // never advanced, so a batch that depended on a timer would not arrive.
  vi.spyOn(document, "hidden", "get").mockReturnValue(true)
  vi.useFakeTimers()
  const batch = await new Promise((deliver) => {
    const push = createEventQueue(deliver, new AbortController().signal)
    push(event)
    push(event)
  })
  expect(batch).toEqual([event, event])
})

test("if a listener throws, the others still get the event", () => {
  const emitter = createEmitter<{ a: number; b: number }>()
  const heard = vi.fn()
  // Throws on both emissions. It is added first, so `heard` is reached only if the emitter goes on
  // after an error.
  emitter.listen(() => JSON.parse("{"))
  emitter.on("a", heard)
  emitter.emit("b", 1)
  emitter.emit("a", 2)
  expect(heard.mock.calls).toEqual([[2]])
})

test("the retry delay doubles up to ten seconds, is reset by an event, and ends when the signal is aborted", async () => {
  vi.useFakeTimers()
  const attempts: number[] = []
  const events: QueuedEvent[] = []
  const lifetime = new AbortController()
  const item = { id: "e", type: "question.v2.rejected", data: {}, location: { directory: "/论文" } }
  const ended = subscribe({
    server,
    protocol: "v2",
    link: createLink(server.url, fetch, lifetime.signal),
    signal: lifetime.signal,
    onEvent: (event) => events.push(event),
    async fetch() {
      // `push` returns the new length, so only the ninth attempt gets a response. The others fail
      // like a lost connection.
      if (attempts.push(Date.now()) !== 9) throw new TypeError("Failed to fetch")
      // Neither the invalid JSON nor the heartbeat comment may reach `onEvent` or stop the valid
      // event after them.
      const bytes = new TextEncoder().encode(`data: 不是 JSON\n\n: heartbeat\n\ndata: ${JSON.stringify(item)}\n\n`)
      return new Response(new ReadableStream({ start: (body) => void (body.enqueue(bytes), body.close()) }))
    }
  })
  while (attempts.length < 11) await vi.advanceTimersByTimeAsync(250)
  lifetime.abort()
  await ended

  // Eleven attempts have ten waits between them. The delay after 8000 would be 16,000 but is
  // limited to 10,000. The event arrives in the ninth attempt, so the last wait is 500, the second
  // step of a new series, and not 10,000 again.
  const waits = attempts.slice(1).map((at, index) => at - attempts[index]!)
  expect(waits.slice(0, 8)).toEqual([250, 500, 1000, 2000, 4000, 8000, 10_000, 10_000])
  expect(waits[9]).toBe(500)
  expect(events).toMatchObject([{ directory: "/论文", payload: { type: "question.rejected" } }])
})

test("a response ends the retry delay of the stream, and a silent stream aborts all running requests", async () => {
  const signals: AbortSignal[] = []
  const link = createLink(
    server.url,
    async ({ url }, init) => {
      // `abortRequests` sends its health requests through the same function. They are left out, so
      // that `signals` has just the three requests of this test.
      if (!url.includes("/global/health")) signals.push(init!.signal!)
      return new Response()
    },
    new AbortController().signal
  )
  // The clock is real here, so the test would time out if the response didn't end this hour. The
  // wait must start before the request, because a response can only end a delay that already
  // exists.
  const waited = link.waitForRetry(3_600_000)
  await link.fetch(new Request(server.url))
  await waited

  await link.fetch(new Request(server.url, { method: "POST" }))
  link.abortRequests()
  await link.fetch(new Request(server.url))
  // The first request has its response already, but shares its abort controller with the second,
  // so both signals are aborted. The third gets the new controller.
  expect(signals.map((signal) => signal.aborted)).toEqual([true, true, false])
})

/** Simulates a stream that is silent after the given bytes, and a request whose response takes minutes. */
async function openSilent(bytes?: string) {
  vi.useFakeTimers()
  const lifetime = new AbortController()
  onTestFinished(() => lifetime.abort())
  const { signal } = lifetime
  // Never resolves, and rejects only when the signal is aborted. For the POST request, this makes
  // `ended` show that the link has aborted it.
  const hang = (ended: AbortSignal) =>
    new Promise<Response>((_, reject) => ended.addEventListener("abort", () => reject(ended.reason)))
  const link = createLink(
    server.url,
    (request, init) => (request.method === "POST" ? hang(init!.signal!) : Promise.resolve(new Response())),
    signal
  )
  // Without bytes, not even the response of the stream arrives. With bytes, the body is never
  // closed, so the stream stays open but silent.
  const fetch = async (request: Request) => {
    if (!bytes) return hang(request.signal)
    return new Response(new ReadableStream({ start: (body) => void body.enqueue(new TextEncoder().encode(bytes)) }))
  }
  void subscribe({ server, protocol: "v1", link, signal, onEvent() {}, fetch })
  const ended = vi.fn()
  link.fetch(new Request(server.url, { method: "POST" })).catch(ended)
  // Moves no time, but lets pending promises run, so that both requests have started when a test
  // begins to count.
  await vi.advanceTimersByTimeAsync(0)
  return { link, ended }
}

// Each limit is checked from both sides: nothing is aborted after 4.9 or 34.9 seconds, but 200 ms
// later it is.
test("the first event must arrive within 5 seconds, and each later one within 35 seconds", async () => {
  const dead = await openSilent()
  await vi.advanceTimersByTimeAsync(4900)
  expect(dead.ended).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(200)
  expect(dead.ended).toHaveBeenCalledOnce()

  const spoken = await openSilent(`data: {"payload":{"type":"server.connected"}}\n\n`)
  await vi.advanceTimersByTimeAsync(34_900)
  expect(spoken.ended).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(200)
  expect(spoken.ended).toHaveBeenCalledOnce()
})

// The stream is as dead as in the test before, but a response each second shows that the server is
// alive. Sixty seconds exceed both limits.
test("if a proxy buffers only the stream, running requests are not aborted", async () => {
  const { link, ended } = await openSilent()
  for (let seconds = 0; seconds < 60; seconds++) {
    await link.fetch(new Request(server.url))
    await vi.advanceTimersByTimeAsync(1000)
  }
  expect(ended).not.toHaveBeenCalled()
})

test("the stream also opens if the first event takes seven seconds", async () => {
  vi.useFakeTimers()
  const lifetime = new AbortController()
  const link = createLink(server.url, async () => new Response(), lifetime.signal)
  const bytes = new TextEncoder().encode(`data: {"payload":{"type":"server.connected"}}\n\n`)
  const modes = new Set<RequestCache>()
  // Each attempt needs seven seconds and fails if it is aborted earlier, so the stream can open
  // only if some attempt may wait that long.
  const fetch = ({ signal, cache }: Request) =>
    new Promise<Response>((resolve, reject) => {
      modes.add(cache)
      signal.addEventListener("abort", () => reject(signal.reason))
      setTimeout(() => resolve(new Response(new ReadableStream({ start: (body) => body.enqueue(bytes) }))), 7000)
    })
  void subscribe({ server, protocol: "v1", link, signal: lifetime.signal, onEvent() {}, fetch })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(link.status()).toBe("open")
  // In other requests, each attempt begins with a CORS preflight, which can't be aborted and keeps its connection.
  expect([...modes]).toEqual(["default"])
  lifetime.abort()
})

test("after a silent stream, no request uses a dead connection that the browser has kept", async () => {
  const limit = new AbortController()
  vi.spyOn(AbortSignal, "timeout").mockReturnValue(limit.signal)
  // The first five sends hang like requests on dead connections. The link renews with six requests
  // at once, so they use up all five, and the sixth is answered.
  let dead = 5
  const link = createLink(
    server.url,
    async (_, init) => {
      if (dead === 0) return new Response()
      dead--
      return new Promise((_, reject) => init!.signal!.addEventListener("abort", reject))
    },
    new AbortController().signal
  )
  link.abortRequests()
  // Waits for the renewal before it is sent, so it can't take one of the dead connections.
  const answer = link.fetch(new Request(server.url, { method: "POST" }))
  await expect.poll(() => dead).toBe(0)
  // Stands in for the time limit of the renewal. The five hanging requests reject, which ends the
  // renewal all the same, and the POST request is sent.
  limit.abort()
  expect((await answer).ok).toBe(true)
})
