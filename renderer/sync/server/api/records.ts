// What the second generation of the API answers, as far as the pages read it.

import type { JsonRecord } from "#common/json.ts"
import type { McpStatus } from "#common/mcp.ts"
import type { PermissionAction } from "#common/permission.ts"
import type { ProviderAuthPrompt } from "#common/provider-auth.ts"
import type { Session, SessionModel, SessionRevert, TokenUsage } from "#common/session.ts"

export interface Location {
  readonly directory?: string | undefined
  readonly workspaceID?: string | undefined
}

/**
 * Wraps the answer in `data`, as `Page` does, but without a cursor.
 */
export interface Located<Value> {
  readonly data: Value
}

/**
 * `cursor` itself is required but its members are not, so an empty object is a valid end of the
 * list. Check `next` before asking for another page.
 */
export interface Page<Item> {
  readonly data: readonly Item[]
  readonly cursor: { readonly previous?: string; readonly next?: string }
}

/**
 * The picked fields keep the types of `Session`. The directory is nested in `location` here, and
 * the title can be missing, so a reader needs a fallback for it.
 */
export interface SessionInfo extends Pick<Session, "id" | "parentID" | "projectID" | "agent" | "model" | "time"> {
  readonly title?: string
  readonly cost: number
  readonly tokens: TokenUsage
  readonly location: { readonly directory: string; readonly workspaceID?: string }
  readonly subpath?: string
  readonly revert?: Pick<SessionRevert, "messageID" | "partID" | "snapshot">
  /** The record of a first-generation server, which says more: summary, share, permission rules. */
  readonly legacy?: Session
}

/** The server has taken a prompt, a command or a request to compact. */
export type SessionInputRecord = {
  readonly admittedSeq: number
  readonly id: string
  readonly sessionID: string
  readonly timeCreated: number
} & (
  | { readonly type: "user"; readonly data: { readonly text: string }; readonly delivery: Delivery }
  | { readonly type: "compaction" }
)

export type Delivery = "steer" | "queue"

/**
 * One request can cover several resources for a single action. `save`, `metadata` and `source` can
 * be missing, so a request can't always be traced to a message or a tool call.
 */
export interface PermissionRequestV2 {
  readonly id: string
  readonly sessionID: string
  readonly action: string
  readonly resources: readonly string[]
  readonly save?: readonly string[]
  readonly metadata?: JsonRecord
  readonly source?: { readonly type: string; readonly messageID: string; readonly callID: string }
}

export interface AgentV2 {
  readonly id: string
  readonly description?: string
  readonly mode: "primary" | "subagent" | "all"
  readonly hidden?: boolean
  readonly color?: string
  readonly steps?: number
  readonly system?: string
  readonly model?: SessionModel
  /**
   * The object is required but its settings are not, so read them with a check.
   */
  readonly request: { readonly settings?: JsonRecord }
  /**
   * A rule pairs one action with one resource, unlike a permission request, which lists several
   * resources.
   */
  readonly permissions: readonly {
    readonly action: string
    readonly resource: string
    readonly effect: PermissionAction
  }[]
}

export interface ReferenceInfo {
  readonly name: string
  readonly path: string
  readonly description?: string
  readonly hidden?: boolean
}

export interface McpServerV2 {
  readonly name: string
  readonly status: McpStatus
}

/**
 * The record carries the name of its server, so resources of several servers can stand in one flat
 * list.
 */
export interface McpResourceV2 {
  readonly server: string
  readonly name: string
  readonly uri: string
  readonly description?: string
  readonly mimeType?: string
}

/** A provider of models, and the ways to sign in to it. */
export interface Integration {
  readonly id: string
  readonly name: string
  readonly methods: readonly IntegrationMethod[]
  readonly connections: readonly JsonRecord[]
}

/**
 * Narrow by `type` before reading further: only the "oauth" form has an `id` and prompts, and only
 * the "key" form can lack a label.
 */
export type IntegrationMethod =
  | { readonly type: "key"; readonly label?: string }
  | {
      readonly type: "oauth"
      readonly id: string
      readonly label: string
      readonly prompts?: readonly ProviderAuthPrompt[] | undefined
    }

/**
 * Shared by the start of a sign-in and its later status, so both tell when the attempt expires.
 */
interface Attempt {
  readonly time: { readonly created: number; readonly expires: number }
}

/**
 * What the start of a sign-in returns. `attemptID` must be kept, since the routes for completing
 * an attempt and for its status are addressed by it.
 */
export interface Authorization extends Attempt {
  readonly attemptID: string
  readonly url: string
  readonly instructions: string
  readonly mode: "auto" | "code"
}

/**
 * `message` exists only when the status is "failed", so compare the status before reading it.
 */
export type AttemptStatus = Attempt &
  ({ readonly status: "pending" | "complete" | "expired" } | { readonly status: "failed"; readonly message: string })
