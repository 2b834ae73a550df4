// Environment variables for services. They are read from the runtime's configuration on first use.

import { Config, ConfigProvider, Context, Effect, Layer, Option, Schema } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** True if any of the variables is true. */
const anyFlag = (...names: readonly string[]) =>
  Config.all(names.map((name) => Config.withDefault(Config.Boolean(name), false))).pipe(
    Config.map((values) => values.includes(true))
  )
const experimentalFlag = (...names: readonly string[]) => anyFlag("KESTRUNE_EXPERIMENTAL", ...names)
const positiveInteger = (name: string) =>
  Config.option(Config.schema(Schema.NumberFromString.check(Schema.isInt(), Schema.isGreaterThan(0)), name)).pipe(
    Config.map(Option.getOrUndefined)
  )

const flags = Config.all({
  /** The kind of client: "cli", "desktop" or "app". */
  client: Config.withDefault(Config.String("KESTRUNE_CLIENT"), "cli"),
  /** Publishes every new conversation, unless the configuration disables sharing. */
  autoShare: anyFlag("KESTRUNE_AUTO_SHARE"),
  /** Loads no plugins. */
  pure: anyFlag("KESTRUNE_PURE"),
  disableEmbeddedWebUi: anyFlag("KESTRUNE_DISABLE_EMBEDDED_WEB_UI"),
  /** The address of the web pages if the server contains none. */
  webUiUpstream: Config.map(Config.option(Config.URL("KESTRUNE_WEB_UI_URL")), Option.getOrUndefined),
  disableLspDownload: anyFlag("KESTRUNE_DISABLE_LSP_DOWNLOAD"),
  enableExa: experimentalFlag("KESTRUNE_ENABLE_EXA", "KESTRUNE_EXPERIMENTAL_EXA"),
  enableParallel: anyFlag("KESTRUNE_ENABLE_PARALLEL", "KESTRUNE_EXPERIMENTAL_PARALLEL"),
  enableQuestionTool: anyFlag("KESTRUNE_ENABLE_QUESTION_TOOL"),
  enableExperimentalModels: anyFlag("KESTRUNE_ENABLE_EXPERIMENTAL_MODELS"),
  experimentalBackgroundSubagents: experimentalFlag("KESTRUNE_EXPERIMENTAL_BACKGROUND_SUBAGENTS"),
  experimentalCodeMode: experimentalFlag("KESTRUNE_EXPERIMENTAL_CODE_MODE"),
  codeModeTimeoutMs: positiveInteger("KESTRUNE_EXPERIMENTAL_CODE_MODE_TIMEOUT_MS"),
  experimentalIconDiscovery: experimentalFlag("KESTRUNE_EXPERIMENTAL_ICON_DISCOVERY"),
  experimentalLspTool: experimentalFlag("KESTRUNE_EXPERIMENTAL_LSP_TOOL"),
  experimentalLspTy: anyFlag("KESTRUNE_EXPERIMENTAL_LSP_TY"),
  experimentalOxfmt: experimentalFlag("KESTRUNE_EXPERIMENTAL_OXFMT"),
  experimentalPlanMode: experimentalFlag("KESTRUNE_EXPERIMENTAL_PLAN_MODE"),
  /** Connects to workspaces and follows their events. */
  experimentalWorkspaces: experimentalFlag("KESTRUNE_EXPERIMENTAL_WORKSPACES"),
  /** Calls models with the client in `llm/` if it supports them. */
  experimentalNativeLlm: anyFlag("KESTRUNE_EXPERIMENTAL_NATIVE_LLM"),
  outputTokenMax: positiveInteger("KESTRUNE_EXPERIMENTAL_OUTPUT_TOKEN_MAX"),
  bashDefaultTimeoutMs: positiveInteger("KESTRUNE_EXPERIMENTAL_BASH_DEFAULT_TIMEOUT_MS")
})

export class RuntimeFlags extends Context.Service<RuntimeFlags, Config.Success<typeof flags>>()(
  "@kestrune/RuntimeFlags"
) {
  static readonly layer = Layer.effect(RuntimeFlags, Effect.orDie(flags))
  static readonly node = LayerNode.make({ service: RuntimeFlags, layer: RuntimeFlags.layer })

  /** Uses these values and the defaults, and ignores the environment. */
  static readonly configLayer = (values: Partial<RuntimeFlags["Service"]> = {}) =>
    Layer.effect(
      RuntimeFlags,
      Effect.map(Effect.orDie(flags.parse(ConfigProvider.fromUnknown({}))), (defaults) => ({ ...defaults, ...values }))
    )
}
