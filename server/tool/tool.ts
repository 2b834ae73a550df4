// The types of tools and of the context in which they are called.

import { type Effect, Schema } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { FilePart, StoredMessage } from "#common/records/message.ts"
import type { PermissionRequest, PermissionRuleset } from "#common/records/permission.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import type { ToolFailureReason } from "#common/tool/tool-failure.ts"
import type { PermissionError } from "#server/config/permission/error.ts"
import type { PromptOps } from "#server/tool/task/prompt-ops.ts"

export type Attachment = Pick<FilePart, "type" | "mime" | "url" | "filename">

export interface ToolResult {
  readonly title: string
  /** The text for the model. */
  readonly output: string
  /** A tool that truncates its own output sets `truncated`. */
  readonly metadata: JsonRecord
  readonly attachments?: readonly Attachment[]
}

/** Facts about the caller that only some tools need. */
export interface ToolExtra {
  /** The model that made the call. */
  readonly model?: ProviderModel
  /** Set if the user chose the file, which may then be outside the project. */
  readonly bypassCwdCheck?: boolean
  /** The agents that the user has named in the prompt. They need no permission, and keep their own rules. */
  readonly chosenAgents?: readonly string[]
  readonly promptOps?: PromptOps
  /** The instruction files that the settings name. */
  readonly instructions?: readonly string[] | undefined
}

export interface ToolAsk extends Pick<PermissionRequest, "permission" | "patterns" | "always" | "metadata"> {
  /** Set if the patterns are file names relative to this folder, so that rules with absolute paths match them too. */
  readonly root?: string
  /** Asks even if the rules allow it, because the answer of smart approval carries more than the permission. */
  readonly evenIfAllowed?: boolean
}

export interface ToolContext {
  readonly sessionID: string
  readonly messageID: string
  /** Absent when the server runs the tool for an attachment. */
  readonly callID?: string
  readonly agent: string
  /** Aborts when the call is cancelled; the call's fiber is interrupted as well. */
  readonly abort: AbortSignal
  readonly extra: ToolExtra
  readonly messages: readonly StoredMessage[]
  /** Updates the title and metadata that the user sees while the call runs. May be called often. */
  readonly metadata: (update: { readonly title?: string; readonly metadata?: JsonRecord }) => Effect.Effect<void>
  /** Checks the rules and, if they say so, asks the user. Fails if the call is refused. */
  readonly ask: (request: ToolAsk) => Effect.Effect<void, PermissionError>
  /** The rules that `ask` applies, for a tool that has to check them without asking. */
  readonly rules: PermissionRuleset
}

/** A schema that needs no service to decode arguments. */
export type ToolParameters = Schema.Top & { readonly DecodingServices: never }

/** The declaration of a tool, from which `define` makes a `Tool`. */
export interface ToolInfo<Parameters extends ToolParameters = ToolParameters, Result = ToolResult> {
  /** The name that the user gave the tool, if models get another one. */
  readonly originalName?: string
  readonly description: string
  readonly parameters: Parameters
  /** Sent to the model instead of the schema derived from `parameters`. */
  readonly jsonSchema?: JsonRecord
  readonly execute: (args: Parameters["Type"], context: ToolContext) => Effect.Effect<Result, unknown>
  /** Explains invalid arguments to the model. */
  readonly formatValidationError?: (error: Schema.SchemaError) => string
  /** Whether a call with these arguments may change files of the project. Without it, every call may. */
  readonly changesFiles?: (args: unknown) => boolean
  /** Set if the tool runs `ToolWatch.beforeFirstChange`, so that no snapshot is needed until then. */
  readonly announcesChanges?: boolean
  /** How long a call may take after `abort` to end its processes and return a partial result. */
  readonly lingerMs?: number
}

/** A tool that a turn can call. Checks its arguments and truncates its output itself. */
export interface Tool<Result = ToolResult> extends Omit<ToolInfo, "execute"> {
  readonly id: string
  /** Dies with the error if the call fails. */
  readonly execute: (args: unknown, context: ToolContext) => Effect.Effect<Result>
}

/** A tool of an MCP server. Plugins see its original answer before `convert` turns it into a result. */
export interface RawTool<Answer extends object = object> extends Tool<Answer> {
  convert(answer: Answer, context: ToolContext): Effect.Effect<ToolResult>
}

export class InvalidArgumentsError extends Schema.TaggedError<InvalidArgumentsError>()("InvalidArgumentsError", {
  tool: Schema.String,
  detail: Schema.String
}) {
  readonly reason: ToolFailureReason = "invalid"
  override get message() {
    return `The ${this.tool} tool was called with invalid arguments: ${this.detail}.\nPlease rewrite the input so it satisfies the expected schema.`
  }
}
