// What a tool is: to the model a name, a description and a schema; to the server a function of a call.

import { type Effect, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { FilePart, StoredMessage } from "#common/message.ts"
import type { PermissionRequest, PermissionRuleset } from "#common/permission.ts"
import type { ProviderModel } from "#common/provider.ts"
import type { PermissionError } from "#server/config/permission/error.ts"
import type { PromptOps } from "#server/tool/task/prompt-ops.ts"

export type Attachment = Pick<FilePart, "type" | "mime" | "url" | "filename">

export interface ToolResult {
  readonly title: string
  /** What the model reads. */
  readonly output: string
  /** With a member `truncated` the tool has bounded its own output. */
  readonly metadata: JsonRecord
  readonly attachments?: readonly Attachment[]
}

/** What only some tools need to know of their caller. */
export interface ToolExtra {
  /** The model that made the call. */
  readonly model?: ProviderModel
  /** The user chose the file herself, so it may lie outside of the project. */
  readonly bypassCwdCheck?: boolean
  /** The user named the agent herself. */
  readonly bypassAgentCheck?: boolean
  readonly promptOps?: PromptOps
}

export interface ToolAsk extends Pick<PermissionRequest, "permission" | "patterns" | "always" | "metadata"> {
  /** The patterns are names of files in this folder: rules may also know them by their absolute paths. */
  readonly root?: string
  /** Asks also where the rules allow it, as smart approval's answer brings more than the permission. */
  readonly evenIfAllowed?: boolean
}

export interface ToolContext {
  readonly sessionID: string
  readonly messageID: string
  /** Absent when the server runs the tool for an attachment. */
  readonly callID?: string
  readonly agent: string
  /** Fires when the call is no longer wanted; the call's fiber is interrupted as well. */
  readonly abort: AbortSignal
  readonly extra: ToolExtra
  readonly messages: readonly StoredMessage[]
  /** Shows progress on the running call; may be called as often as there is news. */
  readonly metadata: (update: { readonly title?: string; readonly metadata?: JsonRecord }) => Effect.Effect<void>
  /** Returns once the call may go on. */
  readonly ask: (request: ToolAsk) => Effect.Effect<void, PermissionError>
  /** What `ask` judges by, for a tool that has to know a verdict without asking. */
  readonly rules: PermissionRuleset
}

/** A schema that needs no service to check arguments. */
export type ToolParameters = Schema.Top & { readonly DecodingServices: never }

/** A tool as its file declares it. */
export interface ToolInfo<Parameters extends ToolParameters = ToolParameters, Result = ToolResult> {
  readonly description: string
  readonly parameters: Parameters
  /** Advertised in place of what follows from `parameters`. */
  readonly jsonSchema?: JsonRecord
  readonly execute: (args: Parameters["Type"], context: ToolContext) => Effect.Effect<Result, unknown>
  /** Tells the model in the tool's own words what is wrong with its arguments. */
  readonly formatValidationError?: (error: Schema.SchemaError) => string
  /** Absent where any call may change files of the project. */
  readonly changesFiles?: (args: unknown) => boolean
  /** It says on its watch when it begins to change files. Until then, nobody has to look at the folder. */
  readonly announcesChanges?: boolean
  /** How long a call may go on after `abort`, to end what it started and tell how far it came. */
  readonly lingerMs?: number
}

/** A tool as a turn uses it: it checks raw arguments itself and bounds its output. */
export interface Tool<Result = ToolResult> extends Omit<ToolInfo, "execute"> {
  readonly id: string
  /** Any failure leaves as a defect that carries the error. */
  readonly execute: (args: unknown, context: ToolContext) => Effect.Effect<Result>
}

/** A tool of another program. Plugins see its answer as it came; only then is it made a result. */
export interface RawTool<Answer extends object = object> extends Tool<Answer> {
  convert(answer: Answer, context: ToolContext): Effect.Effect<ToolResult>
}

export class InvalidArgumentsError extends Schema.TaggedError<InvalidArgumentsError>()("InvalidArgumentsError", {
  tool: Schema.String,
  detail: Schema.String
}) {
  override get message() {
    return `The ${this.tool} tool was called with invalid arguments: ${this.detail}.\nPlease rewrite the input so it satisfies the expected schema.`
  }
}
