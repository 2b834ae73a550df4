// Finds the definition and codec of an event by its type and version.

import { Schema } from "effect"
import { Event, type EventDefinition, versionedType } from "#common/records/event.ts"
import type { SessionEvent } from "#common/records/v2/event.ts"

export type DurableDefinition = EventDefinition & Required<Pick<EventDefinition, "durable">>

/** Thrown as a defect: the event contradicts its definition or the stored events. */
export class InvalidDurableEvent extends Schema.TaggedError<InvalidDurableEvent>()("EventV2.InvalidDurableEvent", {
  type: Schema.String,
  message: Schema.String
}) {}

/** The newest definition of each type. */
export function latest<Definition extends EventDefinition>(
  definitions: Iterable<Definition>
): ReadonlyMap<string, Definition> {
  const newest = new Map<string, Definition>()
  for (const definition of definitions) {
    const { type, durable: { version } = {} } = definition
    const known = newest.get(type)
    if (known === definition) continue
    if (known !== undefined && (version ?? known.durable?.version) === known.durable?.version) {
      throw new Error(`Duplicate latest event definition for ${type}`)
    }
    if (known === undefined || version! > known.durable!.version) newest.set(type, definition)
  }
  return newest
}

/** All versions of all durable events, by versioned type. */
function durable<Definition extends EventDefinition>(
  definitions: Iterable<Definition>
): ReadonlyMap<string, Definition & DurableDefinition> {
  const versions = new Map<string, Definition & DurableDefinition>()
  for (const definition of definitions) {
    if (!isDurable(definition)) continue
    const type = versionedType(definition.type, definition.durable.version)
    if (versions.has(type)) throw new Error(`Duplicate durable event definition for ${type}`)
    versions.set(type, definition)
  }
  return versions
}

export const isDurable = <Definition extends EventDefinition>(
  definition: Definition
): definition is Definition & DurableDefinition => definition.durable !== undefined

const knownEvents = new Map<string, DurableDefinition>(durable(Object.values(Event)))

/** The events that this server can read, stream and copy from other servers. */
export const durableEvents: ReadonlyMap<string, DurableDefinition> = knownEvents

/** Adds the events of the second runtime when it is loaded. */
export function addDurableEvents(events: typeof SessionEvent) {
  for (const [type, definition] of durable(Object.values(events))) knownEvents.set(type, definition)
}

export function definitionOf(type: string): DurableDefinition {
  const definition = durableEvents.get(type)
  if (definition === undefined) {
    throw new InvalidDurableEvent({ type, message: `Unknown durable event type ${type}` })
  }
  return definition
}

const codecs = new WeakMap<EventDefinition, Codec>()

interface Codec {
  readonly encode: (data: unknown) => unknown
  readonly decode: (data: unknown) => unknown
}

/** The codec throws if the data doesn't match the schema. */
export function codecOf(definition: EventDefinition): Codec {
  let codec = codecs.get(definition)
  if (codec === undefined) {
    const json = Schema.toCodecJson(definition.data as Schema.Codec<unknown>)
    codec = { encode: Schema.encodeUnknownSync(json), decode: Schema.decodeUnknownSync(json) }
    codecs.set(definition, codec)
  }
  return codec
}
