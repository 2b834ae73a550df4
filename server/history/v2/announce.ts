// Publishes the events of a session, and adds its identifier, its location and the time to each.

import { Clock, Effect } from "effect"
import type { EventData, EventDefinition } from "#common/records/event.ts"
import type { SessionInfoV2 } from "#common/records/v2/session.ts"
import type { EventBus, PublishOptions } from "#server/runtime/event/event.ts"

export const makeSessionPublisher =
  (events: EventBus, { id: sessionID, location }: Pick<SessionInfoV2, "id" | "location">) =>
  <Definition extends EventDefinition>(
    definition: Definition,
    data: Omit<EventData<Definition>, "sessionID" | "timestamp">,
    options?: PublishOptions
  ) =>
    Effect.flatMap(Clock.currentTimeMillis, (timestamp) =>
      events.publish(definition, { sessionID, timestamp, ...data } as EventData<Definition>, { location, ...options })
    )
