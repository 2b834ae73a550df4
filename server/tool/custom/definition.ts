// Adapts a tool that a plugin or a file of the user defines to the server's own tool interface.

import { Effect, Predicate, Schema } from "effect"
import { isRecord } from "#common/json.ts"
import { JsonRecord } from "#common/records/json-schema.ts"
import type { QuestionInfo } from "#common/records/question.ts"
import { draftOf } from "#server/config/plugin/draft.ts"
import { makeEffectBridge } from "#server/runtime/effect-bridge.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { argumentsOf } from "#server/tool/custom/arguments.ts"
import { defineCustom } from "#server/tool/define.ts"
import { askToEditFile, askToReadFiles } from "#server/tool/file/rules.ts"
import { askUser, Question } from "#server/tool/question/question.ts"
import type { Tool, ToolAsk, ToolContext, ToolResult } from "#server/tool/tool.ts"

export interface PluginToolDefinition {
  readonly description?: unknown
  readonly args?: unknown
  /** Whether a call with these arguments may change files of the project. Without it, every call may. */
  readonly changesFiles?: (args: unknown) => boolean
  readonly execute: (args: unknown, context: PluginToolContext) => unknown
}

type PluginToolContext = Effect.Success<ReturnType<typeof pluginContext>>

export const isPluginTool = (value: unknown): value is PluginToolDefinition =>
  ["args", "description", "execute"].every((member) => Predicate.hasProperty(value, member))

export const fromDefinition = Effect.fnUntraced(function* (id: string, definition: PluginToolDefinition) {
  const question = yield* Question
  const declared = yield* argumentsOf(isRecord(definition.args) ? definition.args : {})
  const execute = Effect.fnUntraced(function* (args: unknown, context: ToolContext) {
    const { bind } = yield* makeEffectBridge()
    const hookContext = yield* pluginContext(question, context)
    // Copied, because the stored call shares these arguments and a plugin may change them.
    return yield* toResult(id, yield* Effect.promise(bind(async () => definition.execute(draftOf(args), hookContext))))
  })
  // The arguments are not checked here: the plugin gets them as the model sent them and reports what is wrong.
  const info = { description: String(definition.description ?? ""), parameters: Schema.Unknown, execute }
  const { changesFiles } = definition
  const changesFilesField = typeof changesFiles === "function" && { changesFiles }
  return {
    ...(yield* defineCustom(id, Effect.succeed(info))),
    ...declared,
    ...changesFilesField
  } satisfies Tool as Tool
})

/** The context of a call for plugins, with promises instead of effects. */
const pluginContext = Effect.fnUntraced(function* (question: Question["Service"], context: ToolContext) {
  const { directory, worktree } = yield* currentInstance
  const { promise } = yield* makeEffectBridge()
  const { messages, rules: _, extra, ...plain } = context
  let copiedMessages: typeof messages | undefined
  const allowedToRead = new Set<string>()
  return {
    ...plain,
    directory,
    worktree,
    extra: draftOf(extra),
    /** Copied on first use, because the turn shares its messages with others. */
    get messages() {
      return (copiedMessages ??= draftOf(messages))
    },
    metadata: (update: Parameters<ToolContext["metadata"]>[0]) => promise(context.metadata(draftOf(update))),
    ask: ({
      permission,
      patterns,
      always = [],
      metadata = {},
      evenIfAllowed = false
    }: Pick<ToolAsk, "permission" | "patterns"> & Partial<ToolAsk>) =>
      promise(context.ask({ permission, patterns, always, metadata, evenIfAllowed })),
    askToReadFiles: (paths: readonly string[]) => promise(askToReadFiles(context, paths, allowedToRead)),
    askToEditFile: (path: string) => promise(askToEditFile(context, path)),
    question: ({ questions }: { readonly questions: readonly QuestionInfo[] }) =>
      promise(askUser(question, context, questions), { signal: context.abort })
  }
})

const Attachment = Schema.Struct({
  mime: Schema.String,
  url: Schema.String,
  filename: Schema.optionalKey(Schema.String)
})
const Answer = Schema.Struct({
  output: Schema.String,
  title: Schema.optionalKey(Schema.NullOr(Schema.String)),
  metadata: Schema.optionalKey(Schema.NullOr(JsonRecord)),
  attachments: Schema.optionalKey(Schema.Array(Attachment))
})

/** Validates the answer, because an invalid value would make the stored conversation unreadable. */
const toResult = Effect.fnUntraced(function* (id: string, result: unknown): Effect.fn.Return<ToolResult, Error> {
  const json = JSON.stringify(typeof result === "string" ? { output: result } : (result ?? null))
  const { output, title, metadata, attachments } = yield* Schema.decodeEffect(Schema.fromJsonString(Answer))(json).pipe(
    Effect.mapError(({ message }) => new Error(`The ${id} tool ran, but its answer cannot be used: ${message}`))
  )
  // Without `truncated`, `define` truncates the output, whatever the plugin claims.
  const { truncated: _, ...pluginMetadata } = metadata ?? {}
  const files = attachments?.map((file) => ({ type: "file" as const, ...file }))
  return { title: title ?? "", output, metadata: pluginMetadata, ...(files !== undefined && { attachments: files }) }
})
