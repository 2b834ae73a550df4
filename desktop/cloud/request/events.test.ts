/*
 * Checks how serverEvents splits a byte stream into events, and how it ends when the stream is cut
 * off, too long or aborted. The helpers turn a text into pieces of a chosen size and collect the
 * events read from them.
 */
import { expect, test } from "vitest"
import { type ServerEvent, serverEvents } from "#desktop/cloud/request/events.ts"

const bytes = Buffer.from

async function read(pieces: Iterable<Uint8Array>, limits?: Parameters<typeof serverEvents>[1]) {
  const events: ServerEvent[] = []
  for await (const event of serverEvents(ReadableStream.from(pieces), limits)) events.push(event)
  return events
}

function* cut(text: string, size: number) {
  const whole = bytes(text)
  for (let at = 0; at < whole.length; at += size) yield whole.subarray(at, at + size)
}

test.each([1, 2, 5, Infinity])("reads events that arrive in pieces of %d bytes", async (size) => {
  // Mixes the three line endings, and has an event without data and a comment, which both yield
  // nothing. Of the two spaces before "a" only one is removed. Small pieces also split characters
  // and \r\n pairs.
  const text = "event: 内容\r\ndata: 你好\r\ndata:  a\r\n\r\nevent: ping\n\n: comment\n\ndata: 𠮷\r\r\ndata: [DONE]"
  expect(await read(cut(text, size))).toEqual([
    { name: "内容", data: "你好\n a" },
    { name: "message", data: "𠮷" },
    { name: "message", data: "[DONE]" }
  ])
})

// The first piece lacks the last byte of a character. The second has whole characters, but its
// JSON is never closed.
test.each([
  ["a character", bytes("data: 你好").subarray(0, -1)],
  ["a record", bytes('data: {"delta":"你好')]
])("an answer that ends inside %s is reported as incomplete", async (_, piece) => {
  await expect(read([piece])).rejects.toThrow("内容不完整")
})

test("the limit counts bytes, and an abort ends the reading even if nothing arrives", async () => {
  // "data: 你好" has 8 characters but 12 bytes, which just fits. One more space makes 13.
  const limit = { maxBytes: 12, tooLarge: "太大" }
  expect(await read([bytes("data: 你好")], limit)).toHaveLength(1)
  await expect(read([bytes("data: 你好 ")], limit)).rejects.toThrow("太大")

  const stop = new AbortController()
  const cancelled = Promise.withResolvers<void>()
  const body = new ReadableStream<Uint8Array>({ cancel: () => cancelled.resolve() })
  const reading = serverEvents(body, { signal: stop.signal }).next()
  stop.abort(new Error("停止"))
  await expect(reading).rejects.toThrow("停止")
  await cancelled.promise
  // The lock must be released too, not just the body cancelled.
  expect(body.locked).toBe(false)
})
