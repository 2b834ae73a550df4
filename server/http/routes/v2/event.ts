// The event stream of the second runtime.

import { Effect, Stream } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { generateID } from "#common/identifier.ts"
import { Event } from "#common/records/event.ts"
import { isInternalEvent } from "#server/history/v2/events.ts"
import { eventStreamHeaders } from "#server/http/event-stream.ts"
import { api, operation, ServerStopping } from "#server/http/route.ts"
import { WireEventSchema } from "#server/http/v2/event-schema.ts"
import { makeOrdinals, toWireEvent } from "#server/http/v2/wire-event.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"

/** The number of buffered events. A client that falls further behind has to reconnect, and then reloads its state. */
const capacity = 10_000
/**
 * A line that starts with a colon is a comment in an event stream: clients ignore it, but it keeps
 * traffic on a connection that is otherwise idle.
 */
const heartbeat = Stream.tick("15 seconds").pipe(
  // The first tick comes immediately.
  Stream.drop(1),
  Stream.map(() => ": heartbeat\n\n")
)

export const EventGroupV2 = HttpApiGroup.make("server.event")
  .add(
    HttpApiEndpoint.get("subscribe", "/api/event", {
      success: HttpApiSchema.StreamSse({ data: WireEventSchema })
    }).annotateMerge(
      operation("v2.event.subscribe", "Subscribe to events", "Subscribe to native event payloads for the server.")
    )
  )
  .annotateMerge(OpenApi.annotations({ title: "events", description: "Experimental event stream route." }))

export const EventHandlersV2 = HttpApiBuilder.group(
  api.add(EventGroupV2),
  "server.event",
  Effect.fnUntraced(function* (handlers) {
    const events = yield* EventV2Bridge
    // Made once for the group, so all subscriptions number their events from the same state.
    const ordinalOf = yield* makeOrdinals
    return handlers.handleAll({
      subscribe: Effect.fn("EventV2HttpApi.subscribe")(function* () {
        const stopping = yield* ServerStopping
        // Built by hand because it does not come from the bridge. It gets no ordinal.
        const connected = { id: generateID("event"), type: Event.ServerConnected.type, created: Date.now(), data: {} }
        // Filtering comes before the conversion, so `ordinalOf` is not called for internal events.
        const publicEvents = Stream.filter(events.allBounded(capacity), ({ type }) => !isInternalEvent(type))
        const frames = Stream.map(publicEvents, (event) => frame(toWireEvent(event, ordinalOf(event))))
        // The heartbeat never ends, so the merge has to halt with its left side: when the events
        // end, the response ends too, instead of sending heartbeats forever. The connected frame
        // is on the heartbeat's side and goes out without waiting for an event.
        const items = Stream.merge(frames, Stream.prepend(heartbeat, [frame(connected)]), { haltStrategy: "left" })
        // Open subscriptions would otherwise hold up a stopping server.
        const bytes = items.pipe(Stream.interruptWhen(stopping.await), Stream.encodeText)
        return HttpServerResponse.stream(bytes, { headers: eventStreamHeaders })
      })
    })
  })
)

/**
 * The blank line ends the event. `JSON.stringify` escapes line breaks inside strings, so an item
 * stays on its single `data:` line.
 */
const frame = (item: object) => `data: ${JSON.stringify(item)}\n\n`
