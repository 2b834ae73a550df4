/*
 * Feeds `readEventStream` prepared responses, one for each connection, and records what it yields,
 * reports, waits for and sends as the last event ID. Waiting is replaced by a function that only
 * notes the delay, so retries run at once. The last test checks instead that the connection itself
 * is released.
 */
import { assert, it } from "@effect/vitest"
import { type EventStreamOptions, readEventStream } from "#common/client/event-stream.ts"

/** A response whose body arrives in pieces of the given size, and then ends or fails. */
function answer(text: string, { pieceBytes = Infinity, failure = "" } = {}) {
  const bytes = Buffer.from(text)
  async function* pieces() {
    // Cuts bytes, not characters, so a Chinese character can be split over pieces. With Infinity,
    // the first piece is the whole text and the loop ends.
    for (let at = 0; at < bytes.length; at += pieceBytes) yield bytes.subarray(at, at + pieceBytes)
    if (failure) throw new Error(failure)
  }
  return new Response(ReadableStream.from(pieces()))
}

async function read(answers: Response[], options: EventStreamOptions = {}) {
  const seen = {
    items: [] as unknown[],
    errors: [] as string[],
    waits: [] as number[],
    ids: [] as unknown[]
  }
  const connect = async (headers: Record<string, string>) => {
    seen.ids.push(headers["Last-Event-ID"])
    return answers.shift()!
  }
  const onSseError = (error: unknown) => seen.errors.push((error as Error).message)
  const sseSleepFn = async (ms: number) => void seen.waits.push(ms)
  for await (const item of readEventStream(connect, { onSseError, sseSleepFn, ...options })) seen.items.push(item)
  return seen
}

it.each([1, 2, 7, Infinity])("reads events that arrive in pieces of %d bytes", async (pieceBytes) => {
  // Mixes all three line ends. The comment and the event with only an ID yield nothing, and the
  // last event is dropped because no empty line completes it.
  const text = 'data: {"a":"论文"}\n\n: a comment\n\ndata:a\r\ndata: b\r\n\r\nid: 1\n\ndata: 2\r\rdata: unfinished\n'
  const { items, errors } = await read([answer(text, { pieceBytes })])
  assert.deepStrictEqual([items, errors], [[{ a: "论文" }, "a\nb", 2], []])
})

it("the stream reconnects after failures with growing delays, and continues after the last received event", async () => {
  const refused = () => new Response("", { status: 503, statusText: "Busy" })
  // The delay is the retry time doubled per earlier attempt: 3000, then 5000 × 2 = 10,000 and 5000
  // × 4 = 20,000, while 5000 × 8 is capped at 30,000. Received events don't reset the count.
  // `retry: soon` isn't a number and leaves 5000 in place.
  const answers = [
    refused(),
    answer("id: 7\nretry: 5000\ndata: 1\n\nretry: soon\n\ndata: lost", { failure: "reset" }),
    new Response(null),
    answer("data: 13\n\n"),
    answer("data: 2\n\n")
  ]
  // A rejected event counts as a failure of the connection, so the stream reconnects and 13 is not
  // yielded.
  const responseValidator = (data: unknown) => assert.notStrictEqual(data, 13, "unlucky")
  assert.deepStrictEqual(await read(answers, { responseValidator, responseTransformer: (data) => [data] }), {
    items: [[1], [2]],
    errors: ["SSE failed: 503 Busy", "reset", "No body in SSE response", "unlucky: expected 13 to not equal 13"],
    waits: [3000, 10_000, 20_000, 30_000],
    ids: [undefined, undefined, "7", "7", "7"]
  })
  const once = await read([refused()], { sseMaxRetryAttempts: 1 })
  assert.deepStrictEqual([once.errors.length, once.waits], [1, []])
})

it.each(["signal", "reader"])("the connection is closed when the %s ends the stream", async (who) => {
  const stop = new AbortController()
  const cancelled = Promise.withResolvers<void>()
  // This body doesn't end by itself, so only the signal or the reader can finish the loop.
  const body = new ReadableStream({
    start: (controller) => controller.enqueue(Buffer.from("data: 1\n\n")),
    cancel: () => cancelled.resolve()
  })
  for await (const _item of readEventStream(async () => new Response(body), { signal: stop.signal })) {
    if (who === "reader") break
    // Aborts later, when the loop is already waiting for the next event.
    setTimeout(() => stop.abort())
  }
  await cancelled.promise
})
