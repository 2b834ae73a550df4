// The events of second-generation conversations, by their type.

import type { JsonRecord } from "#common/json.ts"
import type { SessionModel, TokenUsage } from "#common/records/session.ts"
import type { SessionError } from "#common/records/v2/message.ts"
import type { WireMessage, WireTool } from "#common/records/v2/wire.ts"

/**
 * The default `unknown` adds nothing to an intersection, so `OfSession` alone is just the session
 * ID. The helpers below build on it: an answer belongs to a session, and a text or call belongs to
 * an answer.
 */
export type OfSession<More = unknown> = Readonly<{ sessionID: string } & More>
/** `message` is the new message, as the messages route returns it. */
type WithMessage = OfSession<{ message?: WireMessage }>
type InAnswer<More = unknown> = OfSession<{ assistantMessageID: string } & More>
/** `ordinal` is the position of the text among those of the same kind in the answer. */
type InText<More = unknown> = InAnswer<{ ordinal: number } & More>
/** `offset` is the length of the text before this delta. Some servers don't send it. */
type TextDelta = { delta: string; offset?: number }
/**
 * Calls are told apart by `callID`, texts by their ordinal. The joining of deltas relies on this
 * difference.
 */
type InCall<More = unknown> = InAnswer<{ callID: string } & More>

type ProviderState = NonNullable<WireTool["providerState"]>
/**
 * Reasoning events have the metadata at the top level, while events of tool calls have it inside
 * `provider`.
 */
type WithProviderMetadata<More = unknown> = { providerMetadata?: ProviderState } & More
type WithProvider<More = unknown> = { provider?: { metadata?: ProviderState } } & More
/**
 * Progress events share this shape with successful calls, so a partial output has the same fields
 * as the final one.
 */
type Output = Pick<Extract<WireTool["state"], { status: "completed" }>, "metadata" | "content">

/**
 * The keys are the values of `type` in the events. An entry added here also becomes part of
 * `ServerEventV2`, and one that ends in `.delta` part of `DeltaV2`, whose helpers must then be
 * able to handle it.
 */
export interface ConversationData {
  "session.input.promoted": WithMessage & OfSession<{ inputID: string }>
  "session.agent.switched": WithMessage
  "session.model.switched": WithMessage
  "session.synthetic": WithMessage
  "session.context.updated": WithMessage
  "session.message.copied": WithMessage
  "session.shell.started": WithMessage
  "session.shell.ended": OfSession<{ callID: string; output: string }>
  "session.compaction.delta": OfSession<{ text: string }>
  "session.compaction.ended": WithMessage
  "session.revert.committed": OfSession<{ messageID?: string }>

  "session.step.started": WithMessage & InAnswer<{ model: SessionModel }>
  "session.step.ended": InAnswer<{ finish: string; cost: number; tokens: TokenUsage }>
  "session.step.failed": InAnswer<{ error: SessionError }>
  "session.text.started": InText
  "session.text.delta": InText<TextDelta>
  "session.text.ended": InText<{ text: string }>
  "session.reasoning.started": InText<WithProviderMetadata>
  "session.reasoning.delta": InText<TextDelta>
  "session.reasoning.ended": InText<WithProviderMetadata<{ text: string }>>
  "session.tool.input.started": InCall<{ name: string }>
  "session.tool.input.delta": InCall<{ delta: string }>
  "session.tool.input.ended": InCall<{ text: string }>
  "session.tool.called": InCall<WithProvider<{ input: JsonRecord }>>
  "session.tool.progress": InCall<Output>
  "session.tool.success": InCall<WithProvider<Output>>
  "session.tool.failed": InCall<WithProvider<{ error: SessionError }>>
}

/**
 * Builds one event type for each key and then the union of them all, so that a check of `type`
 * also narrows `data`. After a check for "session.shell.ended", for example, `data.output` is a
 * string.
 */
export type ConversationEvent = {
  [Type in keyof ConversationData]: {
    readonly type: Type
    readonly data: ConversationData[Type]
    readonly created?: number
  }
}[keyof ConversationData]
