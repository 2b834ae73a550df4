// The records that the public copy of a conversation is made of.

import { Struct } from "effect"
import { Event, type StreamItem } from "#common/records/event.ts"
import type { Message, Part, StoredMessage } from "#common/records/message.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import type { FileDiff, Session } from "#common/records/session.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"

/** These members tell how the user accesses a model, and stay private. */
const privateMembers = ["api", "headers", "options", "variants"] as const
type SharedModel = Omit<ProviderModel, (typeof privateMembers)[number]>

export type ShareItem =
  | { readonly type: "session"; readonly data: Session }
  | { readonly type: "message"; readonly data: Message }
  | { readonly type: "part"; readonly data: Part }
  | { readonly type: "session_diff"; readonly data: readonly FileDiff[] }
  | { readonly type: "model"; readonly data: SharedModel }

/** Returns the key of an item. A later item replaces an earlier one with the same key. */
export function keyOf({ type, data }: ShareItem) {
  if (type === "message") return `message/${data.id}`
  if (type === "part") return `part/${data.messageID}/${data.id}`
  return type
}

export const itemsOf = (
  session: Session,
  messages: readonly StoredMessage[],
  diffs: readonly FileDiff[]
): readonly ShareItem[] => [
  { type: "session", data: session },
  { type: "session_diff", data: diffs },
  ...messages.flatMap(({ info, parts }): readonly ShareItem[] => [
    { type: "message", data: info },
    ...parts.map((data) => ({ type: "part", data }) as const)
  ])
]

export const modelItem = (model: ProviderModel): ShareItem => ({
  type: "model",
  data: Struct.omit(model, privateMembers)
})

/** Returns what an event changes in the public copy, or "removal" if something was deleted from the conversation. */
export function changeOf({ type, data }: PublishedEvent): ShareItem | "removal" | undefined {
  const event = { type, properties: data } as StreamItem
  switch (event.type) {
    case Event.SessionUpdated.type:
      return { type: "session", data: event.properties.info }
    case Event.MessageUpdated.type:
      return { type: "message", data: event.properties.info }
    case Event.PartUpdated.type:
      return { type: "part", data: event.properties.part }
    case Event.SessionDiff.type:
      return { type: "session_diff", data: event.properties.diff }
    case Event.MessageRemoved.type:
    case Event.PartRemoved.type:
      return "removal"
    default:
      return undefined
  }
}
