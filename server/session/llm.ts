// The one door from a session to a language model.

import type { ModelMessage, ToolSet } from "ai"
import { Context, type Stream } from "effect"
import { type AgentInfo } from "#common/agent.ts"
import { type UserMessage } from "#common/message.ts"
import { type PermissionRuleset } from "#common/permission.ts"
import { type ProviderModel } from "#common/provider.ts"
import { type LLMEvent } from "#server/llm/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface StreamInput {
  readonly agent: AgentInfo
  /** The message that the call answers. */
  readonly user: UserMessage
  readonly system: ReadonlyArray<string>
  /** For side work such as a title. */
  readonly small?: boolean
  readonly tools: ToolSet
  readonly model: ProviderModel
  readonly sessionID: string
  readonly parentSessionID?: string
  /** Attempts after a failed one; the steps of a turn leave them to the retry policy. */
  readonly retries?: number
  readonly messages: ReadonlyArray<ModelMessage>
  readonly permission?: PermissionRuleset
  readonly toolChoice?: "required"
}

export class SessionLLM extends Context.Service<
  SessionLLM,
  {
    /** Fails with whatever the provider's client threw. Ending the stream closes the connection and aborts the tools. */
    readonly stream: (input: StreamInput) => Stream.Stream<LLMEvent, unknown>
  }
>()("@kestrune/SessionLLM") {
  static readonly node = LayerNode.unbound(SessionLLM)
}
