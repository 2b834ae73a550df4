// The events of a conversation in the second runtime. Its messages are derived from the durable events.

import { Schema } from "effect"
import type { EventData, EventDefinition } from "#common/records/event.ts"
import { MessageID, SessionID } from "#common/records/identifier-schema.ts"
import { JsonRecord } from "#common/records/json-schema.ts"
import { QuestionAnswer, QuestionRequest } from "#common/records/question.ts"
import { SessionModel, SessionRevert, TokenUsage } from "#common/records/session.ts"
import { FileChanges, ProviderMetadata, SessionError, SessionMessage, ToolContent } from "#common/records/v2/message.ts"
import { PermissionRepliedV2, PermissionRequestV2 } from "#common/records/v2/permission.ts"
import { Prompt } from "#common/records/v2/prompt.ts"
import { Delivery, LocationRef } from "#common/records/v2/session.ts"

const text = Schema.String
const optional = Schema.optionalKey
const anything = optional(Schema.Unknown)

const commonFields = { sessionID: SessionID, timestamp: Schema.Natural }

const live = <const Name extends string, const Fields extends Schema.Struct.Fields>(name: Name, fields: Fields) => ({
  type: `session.next.${name}` as const,
  data: Schema.Struct({ ...commonFields, ...fields })
})
const durable = <const Name extends string, const Fields extends Schema.Struct.Fields>(name: Name, fields: Fields) => ({
  ...live(name, fields),
  durable: { aggregate: "sessionID", version: 1, hasAttachments: true }
})

/** The message that the step writes. */
const inStep = { assistantMessageID: MessageID }
const inText = { ...inStep, textID: text }
const inReasoning = { ...inStep, reasoningID: text }
const inCall = { ...inStep, callID: text }

const delta = { delta: text }
/** `offset` is the length of the text before this delta, so that a client neither loses nor repeats any text. */
const textDelta = { ...delta, offset: optional(Schema.Natural) }
const providerMetadata = optional(ProviderMetadata)
const output = { structured: JsonRecord, content: Schema.Array(ToolContent) }
const callResult = {
  /** The provider's own result, if it has run the tool itself. */
  result: anything,
  provider: Schema.Struct({ executed: Schema.Boolean, metadata: providerMetadata })
}
const snapshot = optional(text)

export const SessionEvent = {
  /** The prompt was stored, and waits until a run accepts it. */
  InputAdmitted: durable("input.admitted", { inputID: MessageID, prompt: Prompt, delivery: Delivery }),
  /** The prompt was added to the conversation. */
  Prompted: durable("prompted", { messageID: MessageID, prompt: Prompt }),
  AgentSwitched: durable("agent.switched", { messageID: MessageID, agent: text }),
  ModelSwitched: durable("model.switched", { messageID: MessageID, model: SessionModel }),
  Synthetic: durable("synthetic", {
    messageID: MessageID,
    text,
    description: optional(text),
    metadata: optional(JsonRecord)
  }),
  ContextUpdated: durable("context.updated", { messageID: MessageID, text }),
  /** A provider has accepted a request only without the files of these messages. */
  FilesRefused: durable("files.refused", { messageIDs: Schema.Array(MessageID), model: SessionModel, reason: text }),
  /** Copies a message of the conversation that this one was forked from. */
  MessageCopied: durable("message.copied", { message: SessionMessage }),
  Moved: durable("moved", { location: LocationRef, subdirectory: text, projectID: optional(text) }),

  ShellStarted: durable("shell.started", { messageID: MessageID, callID: text, command: text }),
  ShellEnded: durable("shell.ended", { callID: text, output: text }),

  StepStarted: durable("step.started", { ...inStep, agent: text, model: SessionModel, snapshot }),
  StepEnded: durable("step.ended", {
    ...inStep,
    finish: text,
    cost: Schema.Finite,
    tokens: TokenUsage,
    snapshot,
    /** The folder before the step, if it was captured only after the step had begun. */
    start: snapshot,
    files: optional(Schema.Array(text)),
    changes: optional(Schema.Array(FileChanges)),
    hasPrograms: optional(Schema.Boolean)
  }),
  StepFailed: durable("step.failed", { ...inStep, error: SessionError }),

  TextStarted: durable("text.started", { ...inText, providerMetadata }),
  TextDelta: live("text.delta", { ...inText, ...textDelta }),
  /** The text since the last such event. It is stored once a second, so a crash loses no more than that. */
  TextKept: durable("text.kept", { ...inText, text }),
  TextEnded: durable("text.ended", { ...inText, text, providerMetadata }),
  ReasoningStarted: durable("reasoning.started", { ...inReasoning, providerMetadata }),
  ReasoningDelta: live("reasoning.delta", { ...inReasoning, ...textDelta }),
  ReasoningKept: durable("reasoning.kept", { ...inReasoning, text }),
  ReasoningEnded: durable("reasoning.ended", { ...inReasoning, text, providerMetadata }),

  ToolInputStarted: durable("tool.input.started", { ...inCall, name: text }),
  ToolInputDelta: live("tool.input.delta", { ...inCall, ...delta }),
  ToolInputEnded: durable("tool.input.ended", { ...inCall, text }),
  ToolCalled: durable("tool.called", { ...inCall, tool: text, input: JsonRecord, provider: callResult.provider }),
  ToolProgress: durable("tool.progress", { ...inCall, ...output }),
  ToolSuccess: durable("tool.success", {
    ...inCall,
    ...output,
    outputPaths: optional(Schema.Array(text)),
    ...callResult
  }),
  ToolFailed: durable("tool.failed", { ...inCall, error: SessionError, ...callResult }),

  CompactionStarted: durable("compaction.started", { messageID: MessageID, reason: text }),
  CompactionDelta: live("compaction.delta", { text }),
  CompactionEnded: durable("compaction.ended", { messageID: MessageID, reason: text, text, recent: text }),

  RevertStaged: durable("revert.staged", { revert: SessionRevert }),
  RevertCleared: durable("revert.cleared", {}),
  RevertCommitted: durable("revert.committed", { messageID: MessageID }),

  /** The totals of all steps so far. */
  UsageUpdated: live("usage.updated", { cost: Schema.Finite, tokens: TokenUsage }),
  ExecutionStarted: live("execution.started", {}),
  ExecutionSucceeded: live("execution.succeeded", {}),
  ExecutionFailed: live("execution.failed", { error: SessionError }),
  ExecutionInterrupted: live("execution.interrupted", {}),
  /** The model is called again at the time `at`. */
  RetryScheduled: live("retry.scheduled", { attempt: Schema.Natural, error: SessionError, at: Schema.Natural })
} satisfies Record<string, EventDefinition>

/** Events of permission requests and questions to the user. */
export const AskEvent = {
  PermissionAsked: { type: "permission.v2.asked", data: PermissionRequestV2 },
  PermissionReplied: { type: "permission.v2.replied", data: PermissionRepliedV2 },
  QuestionAsked: { type: "question.v2.asked", data: QuestionRequest },
  QuestionReplied: {
    type: "question.v2.replied",
    data: Schema.Struct({ sessionID: SessionID, requestID: text, answers: Schema.Array(QuestionAnswer) })
  },
  QuestionRejected: { type: "question.v2.rejected", data: Schema.Struct({ sessionID: SessionID, requestID: text }) }
} as const satisfies Record<string, EventDefinition>

type ItemOf<Definition> = Definition extends EventDefinition
  ? { readonly type: Definition["type"]; readonly data: EventData<Definition> }
  : never

/** Any event of a conversation. `type` determines the type of `data`. */
export type SessionEventItem = ItemOf<(typeof SessionEvent)[keyof typeof SessionEvent]>
