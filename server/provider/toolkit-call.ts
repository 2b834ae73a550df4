// A model call through the toolkit, which is loaded when it is first needed.

import { APICallError, type LanguageModelV4 } from "@ai-sdk/provider"
import type { SystemModelMessage } from "ai"
import { Effect, Stream } from "effect"
import { type ProviderInfo } from "#common/provider.ts"
import { maskSecrets } from "#server/llm/secret-text.ts"
import { accessTo } from "#server/provider/language-model.ts"
import { type ModelCall } from "#server/provider/model-call.ts"
import { toEvents } from "#server/provider/toolkit-events.ts"

/** Ending the stream closes the connection. The toolkit only hears of the tools; it runs none. */
export const toolkitAnswer = (language: LanguageModelV4, call: ModelCall, provider: ProviderInfo | undefined) =>
  Stream.unwrap(
    Effect.gen(function* () {
      const { jsonSchema, streamText } = yield* Effect.promise(() => import("ai"))
      const { maxTokens, ...sampling } = call.generation
      const tools = call.tools.map(({ name, description, inputSchema }) => {
        return [name, { description, inputSchema: jsonSchema(inputSchema) }] as const
      })
      const log = Effect.runForkWith(yield* Effect.context())

      const { stream } = streamText({
        model: language,
        instructions: call.messages.filter((message): message is SystemModelMessage => message.role === "system"),
        messages: call.messages.filter(({ role }) => role !== "system"),
        tools: Object.fromEntries(tools),
        ...(call.toolChoice !== undefined && { toolChoice: call.toolChoice }),
        ...(maxTokens !== undefined && { maxOutputTokens: maxTokens }),
        ...sampling,
        providerOptions: call.providerOptions,
        maxRetries: 0,
        abortSignal: yield* Effect.abortSignal,
        // Errors are parts of the stream as well.
        onError: () => {},
        onWarning: ({ warnings }) => void log(Effect.logDebug("model call", { warnings }))
      })
      return Stream.fromAsyncIterable(toEvents(stream.getReader()), (error) => withoutKeys(error, call, provider))
    })
  )

/** The toolkit keeps the provider's words as they stand, and providers repeat the key or header that they refuse. */
const withoutKeys = (error: unknown, { model }: ModelCall, provider: ProviderInfo | undefined) => {
  if (!APICallError.isInstance(error) || provider === undefined) return error
  const { apiKey = "", headers } = accessTo(provider, model, process.env)
  const mask = (text: string) => maskSecrets(text, { url: error.url, headers: { ...headers, apiKey } })
  const responseBody = error.responseBody && mask(error.responseBody)
  return Object.assign(error, { message: mask(error.message), responseBody })
}
