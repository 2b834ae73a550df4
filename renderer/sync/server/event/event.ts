// The events of both generations of servers, in one format.

import type { StreamItem } from "#common/records/event.ts"
import type { PermissionRequest } from "#common/records/permission.ts"
import type { TokenUsage } from "#common/records/session.ts"
import type { SessionEvent } from "#common/records/v2/event.ts"
import type { PermissionRequestV2 } from "#common/records/v2/permission.ts"
import type { LocationRef } from "#common/records/v2/session.ts"
import type { ConversationData, OfSession } from "#renderer/sync/server/event/conversation.ts"

/** `type` determines the type of `properties`. Servers also send other types of events, which listeners must ignore. */
export type ServerEvent = (StreamItem | StreamItem<(typeof SessionEvent)["Moved"]> | AdaptedEvent) & {
  /** The event as a second-generation server sent it. */
  readonly current?: ServerEventV2
}

export type ServerEventOf<Type extends ServerEvent["type"]> = Extract<ServerEvent, { type: Type }>

/** `directory` is "global" for an event of the server as a whole. */
export interface QueuedEvent {
  readonly directory: string
  readonly payload: ServerEvent
}

export type ServerEventV2 = {
  [Type in keyof EventDataV2]: {
    readonly id: string
    readonly type: Type
    readonly data: EventDataV2[Type]
    readonly created?: number
    readonly location?: LocationRef
  }
}[keyof EventDataV2]

type AdaptedEvent = {
  [Type in keyof EventDataV2]: { readonly id: string; readonly type: Type; readonly properties: EventDataV2[Type] }
}[Exclude<keyof EventDataV2, `${string}.v2.${string}`>]

type Nothing = Readonly<Record<never, never>>
type PropertiesOf<Type> = Extract<StreamItem, { type: Type }>["properties"]

/** The events of second-generation servers alone. */
interface EventDataV2 extends ConversationData {
  "permission.v2.asked": PermissionRequestV2
  "permission.v2.replied": PropertiesOf<"permission.replied">
  "question.v2.asked": PropertiesOf<"question.asked">
  "question.v2.replied": PropertiesOf<"question.replied">
  "question.v2.rejected": PropertiesOf<"question.rejected">
  "session.renamed": OfSession<{ title: string }>
  "session.moved": OfSession<{ projectID?: string; location: LocationRef; subpath?: string }>
  "session.forked": OfSession
  "session.usage.updated": OfSession<{ cost: number; tokens: TokenUsage }>
  "session.revert.staged": OfSession
  "session.revert.cleared": OfSession
  "session.execution.started": OfSession
  "session.execution.succeeded": OfSession
  "session.execution.failed": OfSession
  "session.execution.interrupted": OfSession
  "session.retry.scheduled": OfSession<{ attempt: number; error: { message: string }; at: number }>
  "catalog.updated": Nothing
  "reference.updated": Nothing
  "project.directories.updated": Nothing
  "integration.connection.updated": Nothing
}

/** Events of permissions and questions get the names and properties of the first generation. */
export function adaptServerEvent(current: ServerEventV2): ServerEvent {
  const type = current.type.replace(/^(permission|question)\.v2\./, "$1.")
  const properties = current.type === "permission.v2.asked" ? permissionRequest(current.data) : current.data
  return { id: current.id, type, properties, current } as ServerEvent
}

export const permissionRequest = ({ source, ...request }: PermissionRequestV2): PermissionRequest => ({
  id: request.id,
  sessionID: request.sessionID,
  permission: request.action,
  patterns: request.resources,
  always: request.save ?? [],
  metadata: request.metadata ?? {},
  ...(source?.type === "tool" && { tool: { messageID: source.messageID, callID: source.callID } })
})
