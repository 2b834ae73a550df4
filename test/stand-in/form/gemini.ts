// Gemini. The signature of a thought is sent with the first call, or at the end.

import type { Form } from "#test/stand-in/form/form.ts"

/**
 * Turns each reply into a complete response chunk, all with the same id and the same final token
 * counts. A thought leaves its signature in shared state, from where the next call or the end
 * takes it.
 */
export const gemini: Form = {
  path: /:streamGenerateContent$/,
  answer(_, { input = 0, cached = 0, output = 0, thinking = 0 } = {}) {
    // Thinking is part of the output, so it is subtracted: an output of 50 with 20 for thinking
    // gives 30 and 20.
    const usageMetadata = {
      promptTokenCount: input,
      cachedContentTokenCount: cached,
      candidatesTokenCount: output - thinking,
      thoughtsTokenCount: thinking,
      totalTokenCount: input + output
    }
    const responseId = crypto.randomUUID()
    const chunk = (part: object, end?: object) => {
      const candidate = { content: { parts: [part], role: "model" }, ...end, index: 0 }
      return [{ candidates: [candidate], usageMetadata, modelVersion: "gemini-3-pro", responseId }]
    }
    let reason = "STOP"
    let signature: string | undefined

    return {
      text: (text) => chunk({ text }),
      thinking(text, given) {
        signature = given
        return chunk({ text, thought: true })
      },
      refusal(text) {
        reason = "SAFETY"
        return chunk({ text })
      },
      call({ name, id, pieces }) {
        // Arguments are sent as an object, not in pieces, so the joined text must be valid JSON or
        // this throws.
        const call = { functionCall: { id, name, args: JSON.parse(pieces.join("")) }, thoughtSignature: signature }
        // Keeps a second call, or the end, from sending the same signature again.
        signature = undefined
        return chunk(call)
      },
      error: (message) => [{ error: { code: 503, message, status: "UNAVAILABLE" } }],
      end: (finishReason = reason) => chunk({ text: "", thoughtSignature: signature }, { finishReason })
    }
  }
}
