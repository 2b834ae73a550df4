// Sessions as the second runtime returns them.

import { Schema } from "effect"
import { MessageID, SessionID } from "#common/records/identifier-schema.ts"
import { RevertProblem, FileDiff, SessionModel, TokenUsage } from "#common/records/session.ts"

const text = Schema.String
const optional = Schema.optionalKey
const Time = Schema.Natural

/** A directory, and the workspace that it belongs to. */
export const LocationRef = Schema.Struct({ directory: text, workspaceID: optional(text) }).annotate({
  identifier: "Location.Ref"
})
export type LocationRef = typeof LocationRef.Type

const { file: _file, ...counts } = FileDiff.fields

/** A revert that was not confirmed yet: everything after the message is undone, but can still be restored. */
export const RevertState = Schema.Struct({
  messageID: MessageID,
  /** A snapshot of the folder before the revert. */
  snapshot: optional(text),
  /** The patches of all files as one text. */
  diff: text,
  files: Schema.Array(Schema.Struct({ path: text, ...counts })),
  /** Shown to the user if some files could not be restored. `warning` says the same in English. */
  problems: optional(Schema.Array(RevertProblem)),
  warning: optional(text)
}).annotate({ identifier: "SessionV2.Revert" })
export type RevertState = typeof RevertState.Type

export const SessionInfoV2 = Schema.Struct({
  id: SessionID,
  parentID: optional(SessionID),
  projectID: text,
  agent: optional(text),
  model: optional(SessionModel),
  cost: Schema.Finite,
  tokens: TokenUsage,
  time: Schema.Struct({ created: Time, updated: Time, archived: optional(Time) }),
  title: text,
  location: LocationRef,
  /** The session's directory, relative to that of its project. */
  subpath: optional(text),
  revert: optional(RevertState)
}).annotate({ identifier: "SessionV2.Info" })
export type SessionInfoV2 = typeof SessionInfoV2.Type

/** The position from which a list of sessions continues. */
export const ListAnchor = Schema.Struct({
  id: SessionID,
  /** The time when that session was created. */
  time: Schema.Finite,
  direction: Schema.Literals(["previous", "next"])
}).annotate({ identifier: "Session.ListAnchor" })
export type ListAnchor = typeof ListAnchor.Type

/**
 * When the model gets a prompt: "steer" adds it to the next step of the current run, "queue" waits until the run has
 * ended. "compact" is not a prompt, but a request for a summary of the conversation.
 */
export const Delivery = Schema.Literals(["steer", "queue", "compact"])
export type Delivery = typeof Delivery.Type
