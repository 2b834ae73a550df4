// Describes the events of "/api/". Events are not validated with these schemas, but clients are generated from them.

import { Schema, Struct } from "effect"
import { Event, type EventDefinition } from "#common/records/event.ts"
import { AskEvent, SessionEvent } from "#common/records/v2/event.ts"
import { WireEvent, WireMessage } from "#common/records/v2/wire.ts"
import { isInternalEvent } from "#server/history/v2/events.ts"

type Fields = Schema.Struct.Fields

/** These events only reach the streams of the first generation. */
const firstGenerationOnly = new Set<EventDefinition>([
  Event.GlobalDisposed,
  Event.InstallationUpdated,
  Event.InstanceDisposed,
  Event.ServerHeartbeat,
  Event.WorkspaceStatus
])
const sharedEvents = Object.values<EventDefinition>(Event).filter((event) => !firstGenerationOnly.has(event))

const message = { message: WireMessage }
const withMetadata = ({ structured, ...fields }: Fields): Fields => ({ ...fields, metadata: structured! })
const withOrdinal = (fields: Fields): Fields => ({ ...fields, ordinal: Schema.Natural })
const onlyMessage = () => message

/** How the data of an event differ from those that are stored, as in wire-event.ts. */
const changes: { readonly [Name in keyof typeof SessionEvent]?: (fields: Fields) => Fields } = {
  Prompted: () => ({ inputID: Schema.String, ...message }),
  StepStarted: (fields) => ({ ...fields, ...message }),
  Moved: ({ subdirectory, ...fields }) => ({ ...fields, subpath: subdirectory! }),
  ToolProgress: withMetadata,
  ToolSuccess: withMetadata,

  TextStarted: withOrdinal,
  TextDelta: withOrdinal,
  TextEnded: withOrdinal,
  ReasoningStarted: withOrdinal,
  ReasoningDelta: withOrdinal,
  ReasoningEnded: withOrdinal,

  AgentSwitched: onlyMessage,
  ModelSwitched: onlyMessage,
  Synthetic: onlyMessage,
  ContextUpdated: onlyMessage,
  MessageCopied: onlyMessage,
  ShellStarted: onlyMessage,
  CompactionEnded: onlyMessage
}

const sessionEvents = (): EventDefinition[] =>
  Struct.keys(SessionEvent)
    .filter((name) => !isInternalEvent(SessionEvent[name].type))
    .map((name) => {
      const { type, data, ...rest } = SessionEvent[name]
      const { sessionID, timestamp: _timestamp, ...fields } = data.fields as Fields
      const wireType = name === "Prompted" ? "session.input.promoted" : type.replace("session.next.", "session.")
      const wireFields = { sessionID: sessionID!, ...(changes[name]?.(fields) ?? fields) }
      return { type: wireType, data: Schema.Struct(wireFields), ...rest }
    })

const { durable, ...commonFields } = WireEvent.fields
const toWireSchema = ({ type, data, durable: isStored }: EventDefinition) =>
  Schema.Struct({
    ...commonFields,
    type: Schema.Literal(type),
    data,
    ...(isStored && { durable: Schema.requiredKey(durable) })
  }).annotate({ identifier: `V2Event.${type}` })

/** All events of "/api/event". The history of a conversation has those with `durable`. */
export const WireEventSchema = Schema.suspend(() =>
  Schema.Union(
    [...sharedEvents, ...Object.values<EventDefinition>(AskEvent), ...sessionEvents()].map(toWireSchema)
  ).annotate({
    identifier: "V2Event"
  })
) as unknown as typeof WireEvent
