// Amazon Bedrock Converse.

import { EventStreamCodec } from "@smithy/eventstream-codec"
import type { Counts, Form } from "#test/stand-in/form/form.ts"

/**
 * Expresses an answer as numbered content blocks and encodes each event in the binary event stream
 * format. The closures share the number of the current block, whether a text block is open, and
 * the stop reason. Text leaves its block open for more text, while thoughts and calls first close
 * it and then send a complete block of their own.
 */
export const converse: Form = {
  path: /\/model\/[^/]+\/converse-stream$/,
  contentType: "application/vnd.amazon.eventstream",

  frame(event) {
    if (typeof event === "string") return Buffer.from(event)
    // The type travels in a header, not in the JSON body. Its ending selects the header names, so
    // the event from `error` is framed as an exception.
    const { type, ...payload } = event as { readonly type: string }
    const kind = type.endsWith("Exception") ? "exception" : "event"
    const headers = { [`:${kind}-type`]: type, ":content-type": "application/json", ":message-type": kind }
    return codec.encode({
      headers: Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, { type: "string", value }])),
      // The real service pads each event to hide its length.
      body: Buffer.from(JSON.stringify({ ...payload, p: "abcdefghijklmnopqrstuvwxyz" }))
    })
  },

  answer(_, usage) {
    let contentBlockIndex = 0
    let isTalking = false
    let stopReason = "end_turn"

    const delta = (delta: object) => ({ type: "contentBlockDelta", contentBlockIndex, delta })
    // The event gets the old number and the next block the new one. Text followed by a call gives
    // a stop for block 0, then a start for block 1.
    const stop = () => ({ type: "contentBlockStop", contentBlockIndex: contentBlockIndex++ })
    const endText = () => {
      const events = isTalking ? [stop()] : []
      isTalking = false
      return events
    }
    const text = (text: string) => {
      isTalking = true
      return [delta({ text })]
    }

    return {
      begin: [{ type: "messageStart", role: "assistant" }],
      text,
      thinking: (text, signature) => [
        ...endText(),
        delta({ reasoningContent: { text } }),
        ...(signature !== undefined ? [delta({ reasoningContent: { signature } })] : []),
        stop()
      ],
      refusal(words) {
        stopReason = "guardrail_intervened"
        return text(words)
      },
      call({ name, id, pieces }) {
        stopReason = "tool_use"
        return [
          ...endText(),
          { type: "contentBlockStart", contentBlockIndex, start: { toolUse: { toolUseId: id, name } } },
          ...pieces.map((input) => delta({ toolUse: { input } })),
          stop()
        ]
      },
      error: (message) => [{ type: "modelStreamErrorException", message, originalStatusCode: 500 }],
      // Text that is still open is closed before the message stops.
      end: (finish = stopReason) => [
        ...endText(),
        { type: "messageStop", stopReason: finish },
        ...(usage !== undefined ? [{ type: "metadata", usage: counted(usage), metrics: { latencyMs: 1 } }] : [])
      ]
    }
  }
}

const codec = new EventStreamCodec(String, Buffer.from)

/**
 * Input is split into fresh and cached tokens: 100 with 40 cached gives 60 and 40, while the total
 * still counts all 100.
 */
const counted = ({ input = 0, cached = 0, output = 0 }: Counts) => ({
  inputTokens: input - cached,
  outputTokens: output,
  totalTokens: input + output,
  cacheReadInputTokens: cached,
  cacheWriteInputTokens: 0
})
