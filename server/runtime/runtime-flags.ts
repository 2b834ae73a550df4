// Switches of the services, read through the runtime's configuration source when the first service asks.

import { Config, ConfigProvider, Context, Effect, Layer, Option, Schema } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** On when any of the variables is. */
const on = (...names: readonly string[]) =>
  Config.all(names.map((name) => Config.withDefault(Config.Boolean(name), false))).pipe(
    Config.map((values) => values.includes(true))
  )
const experimental = (...names: readonly string[]) => on("KESTRUNE_EXPERIMENTAL", ...names)
const positive = (name: string) =>
  Config.option(Config.schema(Schema.NumberFromString.check(Schema.isInt(), Schema.isGreaterThan(0)), name)).pipe(
    Config.map(Option.getOrUndefined)
  )

const flags = Config.all({
  /** Kind of the client: "cli", "desktop" or "app". */
  client: Config.withDefault(Config.String("KESTRUNE_CLIENT"), "cli"),
  /** Every new conversation gets a public page, unless the configuration forbids sharing. */
  autoShare: on("KESTRUNE_AUTO_SHARE"),
  /** No plugin is loaded. */
  pure: on("KESTRUNE_PURE"),
  disableEmbeddedWebUi: on("KESTRUNE_DISABLE_EMBEDDED_WEB_UI"),
  /** Where the pages are fetched when the server has none of its own. */
  webUiUpstream: Config.map(Config.option(Config.URL("KESTRUNE_WEB_UI_URL")), Option.getOrUndefined),
  disableLspDownload: on("KESTRUNE_DISABLE_LSP_DOWNLOAD"),
  enableExa: experimental("KESTRUNE_ENABLE_EXA", "KESTRUNE_EXPERIMENTAL_EXA"),
  enableParallel: on("KESTRUNE_ENABLE_PARALLEL", "KESTRUNE_EXPERIMENTAL_PARALLEL"),
  enableQuestionTool: on("KESTRUNE_ENABLE_QUESTION_TOOL"),
  enableExperimentalModels: on("KESTRUNE_ENABLE_EXPERIMENTAL_MODELS"),
  experimentalBackgroundSubagents: experimental("KESTRUNE_EXPERIMENTAL_BACKGROUND_SUBAGENTS"),
  experimentalCodeMode: experimental("KESTRUNE_EXPERIMENTAL_CODE_MODE"),
  codeModeTimeoutMs: positive("KESTRUNE_EXPERIMENTAL_CODE_MODE_TIMEOUT_MS"),
  experimentalIconDiscovery: experimental("KESTRUNE_EXPERIMENTAL_ICON_DISCOVERY"),
  experimentalLspTool: experimental("KESTRUNE_EXPERIMENTAL_LSP_TOOL"),
  experimentalLspTy: on("KESTRUNE_EXPERIMENTAL_LSP_TY"),
  experimentalOxfmt: experimental("KESTRUNE_EXPERIMENTAL_OXFMT"),
  experimentalPlanMode: experimental("KESTRUNE_EXPERIMENTAL_PLAN_MODE"),
  /** Workspaces are connected and followed. */
  experimentalWorkspaces: experimental("KESTRUNE_EXPERIMENTAL_WORKSPACES"),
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

  /** These values, and the defaults for the rest, whatever the environment says. */
  static readonly configLayer = (values: Partial<RuntimeFlags["Service"]> = {}) =>
    Layer.effect(
      RuntimeFlags,
      Effect.map(Effect.orDie(flags.parse(ConfigProvider.fromUnknown({}))), (defaults) => ({ ...defaults, ...values }))
    )
}
