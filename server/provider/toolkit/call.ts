// Calls a model through its provider's toolkit package. The toolkit's own agent loop isn't used: the session has one,
// and a second one would double the work for every chunk.

import { APICallError, type LanguageModelV4, type LanguageModelV4Message, type SharedV4Warning } from "@ai-sdk/provider"
import type { ModelMessage } from "ai"
import { Effect, Stream } from "effect"
import { asCallError } from "#server/llm/call-error.ts"
import { maskSecrets } from "#server/llm/secrets.ts"
import type { ModelCall } from "#server/provider/model/call.ts"
import { hasTrait } from "#server/provider/package.ts"
import type { Access } from "#server/provider/sdk/access.ts"
import { toEvents } from "#server/provider/toolkit/events.ts"
import { withholdFiles } from "#server/provider/toolkit/withheld-files.ts"

/** Ending the stream closes the connection. The toolkit receives only the definitions of the tools, and runs none. */
export const streamFromToolkit = (language: LanguageModelV4, call: ModelCall, access: Access) =>
  Stream.unwrap(
    Effect.gen(function* () {
      const { maxTokens, ...sampling } = call.generation
      const abortSignal = yield* Effect.abortSignal
      const log = Effect.runForkWith(yield* Effect.context())
      const warn = (warnings: readonly SharedV4Warning[]) => void log(Effect.logDebug("model call", { warnings }))
      const maskFailure = (error: unknown) => withoutKeys(error, access)
      const messages = call.messages.map(withContentParts)
      const { prompt, release } = hasTrait(call.model, "copiesFiles")
        ? withholdFiles(messages)
        : { prompt: messages, release: () => {} }
      yield* Effect.addFinalizer(() => Effect.sync(release))

      const { stream } = yield* Effect.tryPromise({
        try: () =>
          language.doStream({
            prompt,
            ...(call.tools.length > 0 && {
              tools: call.tools.map(({ name, description, inputSchema }) => {
                return { type: "function", name, description, inputSchema }
              }),
              toolChoice: { type: call.toolChoice ?? "auto" }
            }),
            ...(maxTokens !== undefined && { maxOutputTokens: maxTokens }),
            ...sampling,
            providerOptions: call.providerOptions,
            headers: call.headers,
            // This package passes on the reasoning of open models only as raw events.
            includeRawChunks: hasTrait(call.model, "responseItems"),
            abortSignal
          }),
        catch: (error) => maskFailure(asCallError(error))
      })
      return Stream.fromAsyncIterable(toEvents(stream.getReader(), warn), maskFailure)
    })
  )

/** The packages expect a list of parts. Apart from that, our messages already have their format. */
const withContentParts = (message: ModelMessage) =>
  (message.role !== "system" && typeof message.content === "string"
    ? { ...message, content: [{ type: "text", text: message.content }] }
    : message) as LanguageModelV4Message

/**
 * Masks secrets in the error: the toolkit keeps the provider's response, which may repeat the refused key or header.
 */
function withoutKeys(error: unknown, { apiKey = "", headers }: Access) {
  if (!APICallError.isInstance(error)) return error
  const mask = (text: string) => maskSecrets(text, { url: error.url, headers: { ...headers, apiKey } })
  const responseBody = error.responseBody && mask(error.responseBody)
  return Object.assign(error, { message: mask(error.message), responseBody })
}
