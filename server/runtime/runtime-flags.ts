// Switches of the services, read through the runtime's configuration source when the first service asks.

import { Config, Context, Effect, Layer, Option, Schema } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

const on = (name: string) => Config.withDefault(Config.Boolean(name), false)
const positive = (name: string) =>
  Config.option(Config.schema(Schema.NumberFromString.check(Schema.isInt(), Schema.isGreaterThan(0)), name)).pipe(
    Config.map(Option.getOrUndefined)
  )

const flags = Config.all({
  /** Kind of the client: "cli", "desktop" or "app". */
  client: Config.withDefault(Config.String("KESTRUNE_CLIENT"), "cli"),
  enableQuestionTool: on("KESTRUNE_ENABLE_QUESTION_TOOL"),
  enableExperimentalModels: on("KESTRUNE_ENABLE_EXPERIMENTAL_MODELS"),
  /** Models are called through the client in `llm/`, where it knows the way to them. */
  experimentalNativeLlm: on("KESTRUNE_EXPERIMENTAL_NATIVE_LLM"),
  outputTokenMax: positive("KESTRUNE_EXPERIMENTAL_OUTPUT_TOKEN_MAX"),
  bashDefaultTimeoutMs: positive("KESTRUNE_EXPERIMENTAL_BASH_DEFAULT_TIMEOUT_MS")
})

export class RuntimeFlags extends Context.Service<RuntimeFlags, Config.Success<typeof flags>>()(
  "@kestrune/RuntimeFlags"
) {
  static readonly layer = Layer.effect(RuntimeFlags, Effect.orDie(flags))
  static readonly node = LayerNode.make({ service: RuntimeFlags, layer: RuntimeFlags.layer })
}
