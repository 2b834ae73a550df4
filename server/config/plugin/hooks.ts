// The types of plugins: their input and their hooks.

import type { KestruneClient } from "#common/client/client.ts"
import type { ConfigInfo } from "#common/config/config.ts"
import type { JsonRecord } from "#common/json.ts"
import type { ModelRef, Part, RequestPart, StoredMessage, UserMessage } from "#common/message.ts"
import type { ProviderInfo, ProviderModel } from "#common/provider.ts"
import type { AuthHook, ProviderHook } from "#server/config/plugin/provider-hook.ts"
import type { WorkspaceAdapter } from "#server/config/plugin/workspace-hook.ts"
import type { Instance } from "#server/runtime/instance/instance.ts"

/** All plugins of an instance share this record. */
export interface PluginInput extends Pick<Instance, "directory" | "worktree" | "project"> {
  /** Requests for the folder are processed after it is open, so a plugin must not await one while it starts. */
  readonly client: KestruneClient
  readonly serverUrl: string | undefined
}

export type ServerPlugin = (input: PluginInput, options?: JsonRecord) => Awaitable<Hooks>

type Awaitable<Value> = Value | Promise<Value>

interface ToolCall {
  readonly tool: string
  readonly sessionID: string
  readonly callID: string
}

/** The events that plugins can handle: the input that handlers see, and the output that they may change in place. */
export interface Triggers {
  "chat.message": {
    input: { sessionID: string; agent?: string; model?: ModelRef; messageID?: string; variant?: string }
    output: { message: UserMessage; parts: readonly Part[] }
  }
  "command.execute.before": {
    input: { command: string; sessionID: string; arguments: string }
    output: { parts: readonly RequestPart[] }
  }
  "experimental.chat.messages.transform": {
    input: Record<string, never>
    output: { messages: readonly StoredMessage[] }
  }
  "experimental.chat.system.transform": {
    input: { model: ProviderModel }
    output: { system: readonly string[] }
  }
  "experimental.provider.small_model": {
    input: { provider: ProviderInfo }
    output: { model?: ProviderModel | undefined }
  }
  "tool.definition": {
    input: { toolID: string }
    output: { description: string; parameters?: unknown; jsonSchema?: JsonRecord | undefined }
  }
  "tool.execute.before": { input: ToolCall; output: { args: unknown } }
  "tool.execute.after": {
    input: ToolCall & { args: unknown }
    /** A tool's {title, output, metadata, attachments}, or the unchanged response of an MCP server. */
    output: object
  }
  "shell.env": {
    input: { cwd: string; sessionID?: string | undefined; callID?: string | undefined }
    output: { env: Readonly<Record<string, string>> }
  }
}

type Handlers = {
  readonly [Name in keyof Triggers]?: (input: Triggers[Name]["input"], output: Triggers[Name]["output"]) => unknown
}

export interface Hooks extends Handlers {
  /** Changes the instance's configuration in place. Called once, before anything else reads it. */
  readonly config?: (config: ConfigInfo) => unknown
  /** Tool definitions by id. The tool registry validates them. */
  readonly tool?: Readonly<Record<string, unknown>>
  readonly provider?: ProviderHook
  readonly auth?: AuthHook
  /** Adapters for types of workspaces. */
  readonly workspace?: Readonly<Record<string, WorkspaceAdapter>>
}
