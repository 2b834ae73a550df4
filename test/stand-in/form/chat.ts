// Chat Completions.

import type { Counts, Form } from "#test/stand-in/form/form.ts"

/**
 * Turns a scripted answer into streamed chunks that share one id and the model of the request. The
 * closures share a count of tool calls, which numbers the calls and picks the usual finish reason,
 * so `end` has to be called last.
 */
export const chat: Form = {
  path: /\/chat\/completions$/,
  answer({ model, stream_options: options }, usage) {
    const id = `chatcmpl-${crypto.randomUUID()}`
    const chunk = (choices: readonly unknown[], rest?: object) => {
      return { id, object: "chat.completion.chunk", created: 1, model, choices, ...rest }
    }
    const delta = (content: object) => [chunk([{ index: 0, delta: content, finish_reason: null }])]
    let calls = 0

    return {
      text: (text) => delta({ role: "assistant", content: text }),
      thinking: (text) => delta({ role: "assistant", reasoning_content: text }),
      refusal: (text) => delta({ role: "assistant", refusal: text }),
      call({ name, id, pieces }) {
        // Only the first piece carries the id and name. The others are matched by index, so two
        // pieces of arguments give three chunks with the same index.
        const index = calls++
        const begin = { index, id, type: "function", function: { name, arguments: "" } }
        const rest = pieces.map((text) => ({ index, function: { arguments: text } }))
        return [begin, ...rest].flatMap((piece) => delta({ tool_calls: [piece] }))
      },
      error: (message) => [{ error: { message, type: "server_error", code: null } }],
      // The default is worked out when `end` runs, so it sees earlier calls. Counts need both a
      // script that sets them and a request that asks for them.
      end: (finish = calls > 0 ? "tool_calls" : "stop") => [
        chunk([{ index: 0, delta: {}, finish_reason: finish }]),
        ...(usage !== undefined && options?.include_usage ? [chunk([], { usage: counted(usage) })] : []),
        "[DONE]"
      ]
    }
  }
}

const counted = ({ input = 0, cached = 0, output = 0, thinking = 0 }: Counts) => ({
  prompt_tokens: input,
  completion_tokens: output,
  total_tokens: input + output,
  prompt_tokens_details: { cached_tokens: cached },
  completion_tokens_details: { reasoning_tokens: thinking }
})
