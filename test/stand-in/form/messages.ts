// Anthropic Messages. An answer consists of blocks, each with events for its start, its content and its end.

import type { Form } from "#test/stand-in/form/form.ts"

/**
 * Builds an answer from typed blocks that are numbered from 0. The closures share the number and
 * type of the open block: a reply of the same type continues it, and another type ends it and
 * starts the next. Tool calls start a block of their own even after another call. `end` closes the
 * last block and reports the stop reason that the replies have left behind.
 */
export const messages: Form = {
  path: /(\/messages|:streamRawPredict)$/,
  answer({ model }, { input = 0, cached = 0, output = 0, thinking = 0 } = {}) {
    // Sent at the start with a provisional output count of 1, which `end` replaces with the
    // scripted one.
    const usage = {
      input_tokens: input - cached,
      cache_creation_input_tokens: 0,
      cache_read_input_tokens: cached,
      output_tokens: 1
    }
    const message = { id: `msg_${crypto.randomUUID()}`, type: "message", role: "assistant", model, content: [], usage }
    let index = -1
    let open = ""
    let reason = "end_turn"

    const stop = () => (open === "" ? [] : [{ type: "content_block_stop", index }])
    const start = (type: string, block: object) => {
      // Has to run before `index` grows, since the stop event carries the number of the old block.
      // A call after text stops block 0 and starts block 1.
      const ended = stop()
      open = type
      index++
      return [...ended, { type: "content_block_start", index, content_block: { type, ...block } }]
    }
    const delta = (type: string, piece: object) => ({ type: "content_block_delta", index, delta: { type, ...piece } })
    const text = (text: string) => [
      ...(open === "text" ? [] : start("text", { text: "" })),
      delta("text_delta", { text })
    ]

    return {
      begin: [
        { type: "message_start", message: { ...message, stop_reason: null, stop_sequence: null } },
        { type: "ping" }
      ],
      text,
      // The signature doesn't close the block, so a further thought is added to the same one.
      thinking: (thinking, signature) => [
        ...(open === "thinking" ? [] : start("thinking", { thinking: "", signature: "" })),
        delta("thinking_delta", { thinking }),
        ...(signature === undefined ? [] : [delta("signature_delta", { signature })])
      ],
      refusal(words) {
        reason = "refusal"
        return text(words)
      },
      call({ name, id, pieces }) {
        reason = "tool_use"
        const begun = start("tool_use", { id, name, input: {} })
        // An empty piece comes first, so arguments in two pieces give three deltas.
        return [...begun, ...["", ...pieces].map((partial_json) => delta("input_json_delta", { partial_json }))]
      },
      error: (message) => [{ type: "error", error: { type: "api_error", message } }],
      end: (finish = reason) => [
        ...stop(),
        {
          type: "message_delta",
          delta: { stop_reason: finish, stop_sequence: null },
          usage: { ...usage, output_tokens: output, output_tokens_details: { thinking_tokens: thinking } }
        },
        { type: "message_stop" }
      ]
    }
  }
}
