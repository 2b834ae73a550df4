// Shortens the output of tools to the configured limits. The full output is saved in a file that the agent can read.

import { Context, Effect, Layer, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { ConfigV2, settingsOf } from "#server/config/location/config.ts"
import type { ToolOutput } from "#server/llm/tool-output.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { breakJsonLines } from "#server/tool/json-lines.ts"
import { fits, type Limits, limitsFrom } from "#server/tool/output-limits.ts"
import { saveOutput } from "#server/tool/saved-output.ts"
import { boundedPreview, shortenData } from "#server/tool/v2/output-preview.ts"

/**
 * `operation` tells which step failed: turning the structured data into JSON, or saving the text.
 */
export class StorageError extends Schema.TaggedError<StorageError>()("ToolOutputStore.StorageError", {
  operation: Schema.Literals(["encode", "write"]),
  cause: Schema.Defect()
}) {
  override get message() {
    return `Failed to ${this.operation} tool output: ${errorMessage(this.cause)}`
  }
}

interface BoundedOutput {
  readonly output: ToolOutput
  /** The file with the full output, if it was shortened. */
  readonly outputPaths: readonly string[]
}

export class ToolOutputStore extends Context.Service<
  ToolOutputStore,
  {
    readonly limits: () => Effect.Effect<Limits>
    /**
     * Bounds the structured data and the text separately: the data by `maxData`, the text by the
     * configured limits. Data can therefore be shortened although the text fits, and then
     * `outputPaths` is empty.
     */
    readonly bound: (input: {
      readonly sessionID: string
      readonly toolCallID: string
      readonly output: ToolOutput
    }) => Effect.Effect<BoundedOutput, StorageError>
  }
>()("@kestrune/v2/ToolOutputStore") {
  static readonly layer = Layer.effect(ToolOutputStore, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: ToolOutputStore,
    layer: ToolOutputStore.layer,
    dependencies: [ConfigV2.node]
  })
}

/** Limited because every later event of the message stores this data again. */
const maxData = 1024 * 1024

function* make() {
  const config = yield* ConfigV2

  const limits = Effect.fn("ToolOutputStore.limits")(function* () {
    const settings = settingsOf(yield* config.entries()).flatMap((info) => info.tool_output ?? [])
    // Settings are merged key by key, and a later config entry overrides an earlier one. The empty
    // first object makes this work without any settings.
    return limitsFrom(Object.assign({}, ...settings))
  })

  return ToolOutputStore.of({
    limits,
    bound: Effect.fn("ToolOutputStore.bound")(function* ({ sessionID, toolCallID, output }) {
      yield* Effect.annotateCurrentSpan({ "session.id": sessionID, "tool.call_id": toolCallID })
      const { maxLines, maxBytes } = yield* limits()
      // Encoded even if the output has its own content, because the length is needed below. Data
      // that JSON can't express, such as a circular object, thus fails the call with the "encode"
      // error.
      const json = yield* toJson(output.structured)
      // The length is that of the indented JSON, while shortenData counts only texts and list
      // items, so the limit is approximate. `json` itself stays whole, and it is what gets saved
      // if there is no content.
      const structured =
        json.length > maxData ? (shortenData(output.structured, maxData) as JsonRecord) : output.structured
      const text = output.content.length === 0 ? json : textOf(output)
      if (fits(text, { maxLines, maxBytes })) return { output: { ...output, structured }, outputPaths: [] }

      // The file gets the text with its JSON lines broken up; the preview below is cut from the
      // unchanged text.
      const { path, isWhole } = yield* write(breakJsonLines(text))
      const marker = `... output truncated; ${isWhole() ? "full content" : "as much as there was room for"} saved to ${path} ...`
      const previewItem = { type: "text" as const, text: boundedPreview(text, marker, maxLines, maxBytes) }
      // Files survive the shortening. They all come after the one preview, which replaces every
      // text item, so the former order of texts and files is lost.
      const files = output.content.filter((item) => item.type === "file")
      return { output: { structured, content: [previewItem, ...files] }, outputPaths: [path] }
    })
  })
}

/**
 * Turns a defect of saveOutput into a typed error that callers of `bound` can handle.
 */
const write = Effect.fn("ToolOutputStore.write")((text: string) =>
  Effect.catchDefect(saveOutput(text), (cause) => new StorageError({ operation: "write", cause }))
)

const toJson = (data: JsonRecord) =>
  Effect.try({
    try: () => JSON.stringify(data, undefined, 2),
    catch: (cause) => new StorageError({ operation: "encode", cause })
  })

/**
 * Texts are joined without a separator, and files count as empty text.
 */
const textOf = ({ content }: ToolOutput) => content.map((item) => (item.type === "text" ? item.text : "")).join("")
