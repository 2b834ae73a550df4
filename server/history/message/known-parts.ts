// The parts of the messages that were read last. Each step of a turn reads the whole conversation, of which it has changed
// only the end.

import { Context, Effect } from "effect"
import { type SqlClient } from "effect/sql"
import { Event } from "#common/event.ts"
import { type Part } from "#common/message.ts"
import { type EventBus } from "#server/runtime/event/event.ts"

/** In bytes, as stored. */
const maxKept = 16 * 1024 * 1024

interface Known {
  readonly parts: ReadonlyArray<Part>
  readonly size: number
}

export const makeKnownParts = Effect.fnUntraced(function* (db: SqlClient.SqlClient, events: EventBus) {
  const known = new Map<string, Known>()
  let keptSize = 0
  /** Counts the commits of other servers, as far as this one has seen them. */
  let version: number | undefined
  let changes = 0

  const forget = (messageID: string) => {
    changes++
    keptSize -= known.get(messageID)?.size ?? 0
    known.delete(messageID)
  }
  // Text that still grows is stored without an event. Readers get it from memory anyway.
  yield* events.project(Event.MessageUpdated, ({ data }) => Effect.sync(() => forget(data.info.id)))
  yield* events.project(Event.MessageRemoved, ({ data }) => Effect.sync(() => forget(data.messageID)))
  yield* events.project(Event.PartUpdated, ({ data }) => Effect.sync(() => forget(data.part.messageID)))
  yield* events.project(Event.PartRemoved, ({ data }) => Effect.sync(() => forget(data.messageID)))

  /** To be called before the others are read. */
  return Effect.fnUntraced(function* () {
    const [row] = yield* db<{ data_version: number }>`PRAGMA data_version`
    if (row?.data_version !== version) for (const id of known.keys()) forget(id)
    version = row?.data_version
    const before = changes
    // What a transaction has written may still be undone.
    const isOpen = Context.getOrUndefined(yield* Effect.context(), db.transactionService) !== undefined

    return {
      get: (messageID: string) => known.get(messageID)?.parts,
      /** Keeps what was read, unless something has changed since the call. */
      keep: (messageID: string, parts: ReadonlyArray<Part>, size: number) => {
        if (isOpen || changes !== before) return
        keptSize += size - (known.get(messageID)?.size ?? 0)
        known.set(messageID, { parts, size })
        for (const [id, { size }] of known) {
          if (keptSize <= maxKept) break
          keptSize -= size
          known.delete(id)
        }
      }
    }
  })
})
