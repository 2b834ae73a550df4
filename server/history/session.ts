// Conversations: their records, and the only way in which messages and parts are written.

import { Context, Effect } from "effect"
import { type JsonRecord } from "#common/json.ts"
import { type Message, type Part, type StoredMessage } from "#common/message.ts"
import { type PermissionRuleset } from "#common/permission.ts"
import { type Session as SessionRecord, type SessionModel } from "#common/session.ts"
import { type NotFoundError } from "#server/runtime/not-found-error.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export interface CreateInput {
  readonly parentID?: string
  readonly title?: string
  readonly agent?: string
  readonly model?: SessionModel
  readonly metadata?: JsonRecord
  readonly permission?: PermissionRuleset
  readonly workspaceID?: string
}

export interface SessionFilter {
  readonly roots?: boolean
  /** Changed at or after this time, in epoch milliseconds. */
  readonly start?: number
  readonly search?: string
  readonly limit?: number
}

type Found<A> = Effect.Effect<A, NotFoundError>

export class Session extends Context.Service<
  Session,
  {
    readonly create: (input?: CreateInput) => Effect.Effect<SessionRecord>
    /** Copies the conversation up to, and without, the given message. */
    readonly fork: (input: { readonly sessionID: string; readonly messageID?: string }) => Found<SessionRecord>
    readonly get: (sessionID: string) => Found<SessionRecord>
    /** The sessions of the current instance's directory, newest first. */
    readonly list: (filter?: SessionFilter) => Effect.Effect<ReadonlyArray<SessionRecord>>
    readonly children: (sessionID: string) => Effect.Effect<ReadonlyArray<SessionRecord>>
    /** Removes the session with its messages and all sessions below it. */
    readonly remove: (sessionID: string) => Found<void>

    /** The whole conversation, or its newest `limit` messages, oldest first. */
    readonly messages: (input: {
      readonly sessionID: string
      readonly limit?: number
    }) => Found<ReadonlyArray<StoredMessage>>
    /** Inserts or replaces by identifier. */
    readonly updateMessage: <A extends Message>(message: A) => Effect.Effect<A>
    /**
     * Inserts or replaces by identifier. A "step-finish" part adds its cost and tokens to the session in the same
     * transaction. A part whose message is gone is not stored.
     */
    readonly updatePart: <A extends Part>(part: A) => Effect.Effect<A>
    /** Announces text that was appended to a part; nothing is stored. */
    readonly updatePartDelta: (delta: {
      readonly sessionID: string
      readonly messageID: string
      readonly partID: string
      readonly field: string
      readonly delta: string
    }) => Effect.Effect<void>
    readonly removeMessage: (input: { readonly sessionID: string; readonly messageID: string }) => Effect.Effect<void>
    readonly removePart: (input: {
      readonly sessionID: string
      readonly messageID: string
      readonly partID: string
    }) => Effect.Effect<void>

    readonly setTitle: (input: { readonly sessionID: string; readonly title: string }) => Found<void>
    /** Stores a made title unless the user has named the session meanwhile. */
    readonly setGeneratedTitle: (input: { readonly sessionID: string; readonly title: string }) => Found<void>
    readonly setArchived: (input: { readonly sessionID: string; readonly time?: number }) => Found<void>
    readonly setMetadata: (input: { readonly sessionID: string; readonly metadata: JsonRecord }) => Found<void>
    readonly setPermission: (input: {
      readonly sessionID: string
      readonly permission: PermissionRuleset
    }) => Found<void>
    readonly setAgentModel: (input: {
      readonly sessionID: string
      readonly agent: string
      readonly model: SessionModel
      readonly time: number
    }) => Found<void>
  }
>()("@kestrune/Session") {
  static readonly node = LayerNode.unbound(Session)
}
