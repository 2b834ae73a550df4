// A session as the second runtime shows it.

import { Schema } from "effect"
import { MessageID, SessionID } from "#common/identifier-schema.ts"
import { FileDiff, SessionModel, TokenUsage } from "#common/session.ts"

const text = Schema.String
const optional = Schema.optionalKey
const Time = Schema.Natural

/** A directory, perhaps inside a workspace. */
export const LocationRef = Schema.Struct({ directory: text, workspaceID: optional(text) }).annotate({
  identifier: "Location.Ref"
})
export type LocationRef = typeof LocationRef.Type

const { file: _file, ...counts } = FileDiff.fields

/** What comes after the message is taken back, until the user confirms it or changes her mind. */
export const RevertState = Schema.Struct({
  messageID: MessageID,
  /** The folder as it was before. */
  snapshot: optional(text),
  /** The patches of all files. */
  diff: text,
  files: Schema.Array(Schema.Struct({ path: text, ...counts })),
  /** For the user, when not all files are as they were at the message. */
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
  /** The session's directory, seen from its project's. */
  subpath: optional(text),
  revert: optional(RevertState)
}).annotate({ identifier: "SessionV2.Info" })
export type SessionInfoV2 = typeof SessionInfoV2.Type

/** Where a list of sessions goes on. */
export const ListAnchor = Schema.Struct({
  id: SessionID,
  /** When that session was created. */
  time: Schema.Finite,
  direction: Schema.Literals(["previous", "next"])
}).annotate({ identifier: "Session.ListAnchor" })
export type ListAnchor = typeof ListAnchor.Type

/**
 * When a prompt is told to the model: with the next step of a run, or after the run. "compact" is no prompt but asks for
 * a summary of the conversation.
 */
export const Delivery = Schema.Literals(["steer", "queue", "compact"])
export type Delivery = typeof Delivery.Type
