/*
 * Feeds each sample stream to the framer in pieces and compares the parsed frames with the
 * expected ones, so that the result can't depend on where the bytes are cut. The loop stops
 * pushing once `push` returns false. Only otherwise is `end` called, which completes a last event
 * that has no empty line after it.
 */
import { assert, it } from "vitest"
import { serverSentEvents } from "#server/llm/transport/server-sent-events.ts"

const failure = { error: { message: "密钥无效" } }

it.each<[what: string, text: string, events: readonly unknown[]]>([
  [
    "other line ends, comments and fields",
    ': hi\r\nevent: x\r\ndata:{"a":1}\r\n\r\ndata: {"a":2}\r\n\r\n',
    [{ a: 1 }, { a: 2 }]
  ],
  ["an event of several lines", 'data: {"a":\ndata: 1}\n\n', [{ a: 1 }]],
  ["nothing after [DONE]", 'data: {"a":1}\n\ndata: [DONE]\n\ndata: {"a":2}\n\n', [{ a: 1 }, "[DONE]"]],
  ["[DONE] without an empty line before it", 'data: {"a":1}\ndata: [DONE]\n', [{ a: 1 }, "[DONE]"]],
  ["a last event without an empty line after it", 'data: {"a":"白鹭"}', [{ a: "白鹭" }]],
  ["an error without 'data:'", '{"error":{"message":"no"}}', [{ error: { message: "no" } }]],
  ["an error over several lines", `: hi\n\n${JSON.stringify(failure, null, 2)}\n\n`, [failure]],
  ["an error over several lines after 'data:'", `data: ${JSON.stringify(failure, null, 2)}\n\n`, [failure]]
])("reads %s", (_, text, expected) => {
  // Single bytes split "\r\n" and the three-byte characters of "白鹭", while 1000 bytes deliver a
  // whole sample at once.
  for (const size of [1, 2, 1000]) {
    const events: unknown[] = []
    const { push, end } = serverSentEvents((frame) => events.push(JSON.parse(frame)))
    const bytes = Buffer.from(text)
    let canFollow = true
    for (let start = 0; start < bytes.length && canFollow; start += size)
      canFollow = push(bytes.subarray(start, start + size))
    if (canFollow) end?.()
    assert.deepStrictEqual(events, expected)
  }
})
