// Chat Completions with two additional fields: "reasoning_text", and "reasoning_opaque", a token by which the server
// recognises its own reasoning. The toolkit's model handles the rest of the protocol.

import { OpenAICompatibleChatLanguageModel } from "@ai-sdk/openai-compatible"
import type {
  LanguageModelV4CallOptions,
  LanguageModelV4Content,
  LanguageModelV4StreamPart as Part
} from "@ai-sdk/provider"
import { chatMessages, chatTools } from "#server/provider/compatible/chat-request.ts"
import { type Calls, type Endpoint, withMetadata } from "#server/provider/compatible/endpoint.ts"

export const chatModel = (id: string, endpoint: Endpoint): Calls => ({
  async doGenerate(options) {
    const result = await commonModel(id, endpoint, options).doGenerate(commonOptions(options))
    return { ...result, content: withThinking(result.content, thinkingIn(result.response?.body, "message")) }
  },

  async doStream(options) {
    const result = await commonModel(id, endpoint, options).doStream(commonOptions(options))
    return { ...result, stream: result.stream.pipeThrough(streamThinking()) }
  }
})

/** Created for each call, because it replaces the request's messages and tools with our own format. */
const commonModel = (id: string, endpoint: Endpoint, options: LanguageModelV4CallOptions) =>
  new OpenAICompatibleChatLanguageModel(id, {
    ...endpoint,
    provider: "copilot.chat",
    includeUsage: true,
    supportsStructuredOutputs: true,
    transformRequestBody(body, callWarnings) {
      const { warnings, ...tools } = chatTools(options)
      callWarnings?.push(...warnings)
      return { ...body, messages: chatMessages(options.prompt), ...tools }
    }
  })

/** The toolkit sends unknown options to the server, so those for the Responses protocol are removed. */
function commonOptions({ providerOptions, ...options }: LanguageModelV4CallOptions): LanguageModelV4CallOptions {
  const settings = Object.entries(providerOptions?.["copilot"] ?? {}).filter(([name]) => !responsesOnly.has(name))
  return { ...options, prompt: [], tools: [], providerOptions: { copilot: Object.fromEntries(settings) } }
}

const responsesOnly = new Set(["store", "include", "reasoningSummary", "promptCacheKey"])

type Thinking = Partial<Record<"text" | "reasoningOpaque", string>>

/** `reply` is the server's response, without any validation. */
function thinkingIn(reply: any, member: "message" | "delta"): Thinking {
  const { reasoning_text: text, reasoning_opaque: reasoningOpaque } = reply?.choices?.[0]?.[member] ?? {}
  return { ...(isText(text) && { text }), ...(isText(reasoningOpaque) && { reasoningOpaque }) }
}

const isText = (value: unknown): value is string => typeof value === "string" && value !== ""

function withThinking(parts: readonly LanguageModelV4Content[], { text, reasoningOpaque }: Thinking) {
  const content: LanguageModelV4Content[] = text === undefined ? [...parts] : [{ type: "reasoning", text }, ...parts]
  if (reasoningOpaque === undefined) return content
  const [first = { type: "reasoning", text: "" }, ...rest] = content
  return [withMetadata<LanguageModelV4Content>(first, { reasoningOpaque }), ...rest]
}

/**
 * The token arrives with the last reasoning text or with the text after it. It is attached to the next part that ends.
 */
function streamThinking() {
  const id = "reasoning-text"
  let isThinking = false
  let reasoningOpaque: string | undefined

  const attachToken = (part: Extract<Part, { type: "reasoning-end" | "text-end" | "tool-call" }>) => {
    const marked = reasoningOpaque === undefined ? part : withMetadata(part, { reasoningOpaque })
    reasoningOpaque = undefined
    return marked
  }

  return new TransformStream<Part, Part>({
    transform(part, output) {
      const startThinking = () => {
        if (!isThinking) output.enqueue({ type: "reasoning-start", id })
        isThinking = true
      }

      if (part.type === "raw") {
        const thinking = thinkingIn(part.rawValue, "delta")
        reasoningOpaque = thinking.reasoningOpaque ?? reasoningOpaque
        output.enqueue(part)
        if (thinking.text === undefined) return
        startThinking()
        return output.enqueue({ type: "reasoning-delta", id, delta: thinking.text })
      }
      // If the answer contains only the token, an empty reasoning part carries it.
      if (part.type === "finish" && reasoningOpaque !== undefined) startThinking()
      if (isThinking && part.type !== "response-metadata") {
        output.enqueue(attachToken({ type: "reasoning-end", id }))
        isThinking = false
      }
      output.enqueue(part.type === "text-end" || part.type === "tool-call" ? attachToken(part) : part)
    }
  })
}
