// Which definition an event has, of this version of the server or of another one.

import { Schema } from "effect"
import { Event, type EventDefinition, versionedType } from "#common/event.ts"
import type { SessionEvent } from "#common/v2/event.ts"

export type DurableDefinition = EventDefinition & Required<Pick<EventDefinition, "durable">>

/** A defect: the event does not fit its definition, or not into its history. */
export class InvalidDurableEvent extends Schema.TaggedError<InvalidDurableEvent>()("EventV2.InvalidDurableEvent", {
  type: Schema.String,
  message: Schema.String
}) {}

/** One definition for each type: of several durable ones the newest. */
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

/** Every version of every durable event, by its versioned type. */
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

const known = new Map<string, DurableDefinition>(durable(Object.values(Event)))

/** What this server can read back, stream and take over from another one. */
export const durableEvents: ReadonlyMap<string, DurableDefinition> = known

/** The second runtime brings its events along when it is loaded. */
export function addDurableEvents(events: typeof SessionEvent) {
  for (const [type, definition] of durable(Object.values(events))) known.set(type, definition)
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

/** Data that its schema refuses is a defect. */
export function codecOf(definition: EventDefinition): Codec {
  let codec = codecs.get(definition)
  if (codec === undefined) {
    const json = Schema.toCodecJson(definition.data as Schema.Codec<unknown>)
    codec = { encode: Schema.encodeUnknownSync(json), decode: Schema.decodeUnknownSync(json) }
    codecs.set(definition, codec)
  }
  return codec
}
