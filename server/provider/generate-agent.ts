// Asks a model to write an agent from the user's description.

import type { LanguageModelV4, LanguageModelV4CallOptions } from "@ai-sdk/provider"
import { Effect, Layer, Schema } from "effect"
import { AgentGenerator } from "#server/config/agent/agent.ts"
import { Auth } from "#server/config/auth.ts"
import { Config } from "#server/config/config.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { PROMPT_GENERATE } from "#server/config/prompt-text.ts"
import { Provider } from "#server/provider/provider.ts"
import { providerOptions } from "#server/provider/request/call-options.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const GeneratedAgent = Schema.Struct({
  identifier: Schema.String,
  whenToUse: Schema.String,
  systemPrompt: Schema.String
})

class AgentGenerationError extends Schema.TaggedError<AgentGenerationError>()("AgentGenerationError", {
  message: Schema.String,
  cause: Schema.Defect()
}) {}

export const agentGenerator = LayerNode.make({
  service: AgentGenerator,
  layer: Layer.effect(AgentGenerator, Effect.gen(make)),
  dependencies: [Auth.node, Config.node, Plugin.node, Provider.node]
})

function* make() {
  const credentials = yield* Auth
  const config = yield* Config
  const plugins = yield* Plugin
  const providers = yield* Provider

  return AgentGenerator.of({
    generate: Effect.fnUntraced(function* ({ description, takenNames, model: chosen }) {
      const { experimental, username = "unknown" } = yield* config.get()
      if (experimental?.openTelemetry) yield* Effect.annotateCurrentSpan({ userId: username })

      const { providerID, modelID } = chosen ?? (yield* providers.defaultModel())
      const model = yield* providers.getModel(providerID, modelID)
      const language = yield* providers.getLanguage(model)
      const instructions: readonly string[] = [PROMPT_GENERATE]
      const { system } = yield* plugins.trigger(
        "experimental.chat.system.transform",
        { model },
        { system: instructions }
      )
      // OpenAI's endpoint for subscriptions supports only streaming, refuses to store, and expects instructions
      // separately.
      const isSubscription = providerID === "openai" && (yield* credentials.get(providerID))?.type === "oauth"

      const call: LanguageModelV4CallOptions = {
        prompt: [
          ...(isSubscription ? [] : system.map((content) => ({ role: "system" as const, content }))),
          { role: "user", content: [{ type: "text", text: requestText(description, takenNames) }] }
        ],
        temperature: 0.3,
        responseFormat: { type: "json", schema: answerSchema() },
        ...(isSubscription && {
          providerOptions: providerOptions(model, { instructions: system.join("\n"), store: false })
        })
      }
      const text = yield* Effect.tryPromise({
        try: (abortSignal) => (isSubscription ? streamText : generateText)(language, { ...call, abortSignal }),
        catch: toGenerationError
      })
      return yield* Effect.mapError(Schema.decodeEffect(Schema.fromJsonString(GeneratedAgent))(text), toGenerationError)
    })
  })
}

const requestText = (description: string, names: readonly string[]) =>
  `Create an agent configuration based on this request: "${description}".

IMPORTANT: The following identifiers already exist and must NOT be used: ${names.join(", ")}
  Return ONLY the JSON object, no other text, do not wrap in backticks`

/** Providers with strict schemas require `additionalProperties: false`. */
const answerSchema = () => ({ ...Schema.toJsonSchemaDocument(GeneratedAgent).schema, additionalProperties: false })

const generateText = async (language: LanguageModelV4, call: LanguageModelV4CallOptions) =>
  (await language.doGenerate(call)).content.map((part) => (part.type === "text" ? part.text : "")).join("")

async function streamText(language: LanguageModelV4, call: LanguageModelV4CallOptions) {
  let text = ""
  for await (const part of (await language.doStream(call)).stream) {
    if (part.type === "error") throw part.error
    if (part.type === "text-delta") text += part.delta
  }
  return text
}

const toGenerationError = (cause: unknown) => new AgentGenerationError({ message: errorMessage(cause), cause })
