// The parts of the messages that were read last. Each step of a turn reads the whole conversation, of which it has changed
// only the end.

import { Context, Effect } from "effect"
import type { SqlClient } from "effect/sql"
import { Event } from "#common/event.ts"
import type { Part } from "#common/message.ts"
import { makeSizeLimitedMap } from "#server/history/message/size-limited-map.ts"
import type { EventBus } from "#server/runtime/event/event.ts"

/** In bytes, as stored. */
const maxKept = 16 * 1024 * 1024

export const makeKnownParts = Effect.fnUntraced(function* (db: SqlClient.SqlClient, events: EventBus) {
  const known = makeSizeLimitedMap<readonly Part[]>(maxKept)
  /** Counts the commits of other servers, as far as this one has seen them. */
  let version: number | undefined
  let changes = 0

  const forget = (messageID: string) => {
    changes++
    known.remove(messageID)
  }
  // Text that still grows is stored without an event. Readers get it from memory anyway.
  yield* events.project(Event.MessageUpdated, ({ data }) => Effect.sync(() => forget(data.info.id)))
  yield* events.project(Event.MessageRemoved, ({ data }) => Effect.sync(() => forget(data.messageID)))
  yield* events.project(Event.PartUpdated, ({ data }) => Effect.sync(() => forget(data.part.messageID)))
  yield* events.project(Event.PartRemoved, ({ data }) => Effect.sync(() => forget(data.messageID)))

  /** To be called before the others are read. */
  return Effect.fnUntraced(function* () {
    const [row] = yield* db<{ data_version: number }>`PRAGMA data_version`
    if (row?.data_version !== version) {
      changes++
      known.clear()
      version = row?.data_version
    }
    const before = changes
    // What a transaction has written may still be undone.
    const isOpen = Context.getOrUndefined(yield* Effect.context(), db.transactionService) !== undefined

    return {
      get: known.get,
      /** Keeps what was read, unless something has changed since the call. */
      keep: (messageID: string, parts: readonly Part[], size: number) => {
        if (!isOpen && changes === before) known.set(messageID, parts, size)
      }
    }
  })
})
