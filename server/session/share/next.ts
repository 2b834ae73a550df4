// Keeps the public copies of shared conversations up to date.

import { Clock, Context, Effect, Layer, Option, Schedule, Scope } from "effect"
import { isRecord } from "#common/json.ts"
import { isWebAddress } from "#common/network/web-address.ts"
import { Event } from "#common/records/event.ts"
import type { FileDiff } from "#common/records/session.ts"
import { Config } from "#server/config/config.ts"
import { MessageV2 } from "#server/history/message/message.ts"
import { Session } from "#server/history/session/session.ts"
import { Provider } from "#server/provider/provider.ts"
import { Database } from "#server/runtime/database/database.ts"
import type { NotFoundError } from "#server/runtime/error/not-found.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"
import { currentInstance, InstanceRef } from "#server/runtime/instance/instance.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Storage } from "#server/runtime/storage/storage.ts"
import { changeOf, itemsOf, keyOf, modelItem, type ShareItem } from "#server/session/share/item.ts"
import { type Share, ShareService, ShareServiceError } from "#server/session/share/service.ts"

/**
 * Changes reach a public copy in two ways: as a queued batch, or as the whole conversation if the
 * copy may lack more than the batch. Both are sent under a lock of the session, and a failed
 * sending makes the next one send everything.
 */
export class ShareNext extends Context.Service<
  ShareNext,
  {
    /** Publishes a conversation. A published one keeps its address. */
    readonly create: (sessionID: string) => Effect.Effect<Share, ShareServiceError | NotFoundError>
    /** Deletes the public copy. */
    readonly remove: (sessionID: string) => Effect.Effect<void, ShareServiceError>
    /** Starts to publish the changes of shared conversations in the current instance. */
    readonly init: () => Effect.Effect<void>
    /** Sends changes of a shared conversation, batched with those of the next second. */
    readonly sync: (sessionID: string, items: readonly ShareItem[]) => Effect.Effect<void>
  }
>()("@kestrune/ShareNext") {
  static readonly layer = Layer.effect(ShareNext, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: ShareNext,
    layer: ShareNext.layer,
    dependencies: [
      Config.node,
      Database.node,
      EventV2Bridge.node,
      MessageV2.node,
      Provider.node,
      Session.node,
      Storage.node
    ]
  })
}

interface Row extends Share {
  readonly session_id: string
}

function* make() {
  const config = yield* Config
  const { db } = yield* Database
  const events = yield* EventV2Bridge
  const history = yield* MessageV2
  const providers = yield* Provider
  const sessions = yield* Session
  const storage = yield* Storage
  const scope = yield* Effect.scope
  const mutex = KeyedMutex.makeUnsafe<string>()

  const rows = yield* Effect.orDie(db<Row>`SELECT session_id, id AS address, secret, url FROM session_share`)
  // Read once at the start. Later lookups use only this map, so every change of the table must be
  // repeated here.
  const shares = new Map(rows.map(({ session_id, ...share }): [string, Share] => [session_id, share]))
  // By session, then by the key of the item. A queue in here means that its sending is already
  // scheduled.
  const queues = new Map<string, Map<string, ShareItem>>()
  /** Sessions whose copy lacks only the queued changes. For all others, the whole conversation is sent. */
  const completeCopies = new Set<string>()

  /** Sends one update at a time, so that an older state never arrives last. */
  const withSessionLock =
    (sessionID: string) =>
    <A, E>(sending: Effect.Effect<A, E>) =>
      sending.pipe(
        Effect.tapCause(() => Effect.sync(() => completeCopies.delete(sessionID))),
        mutex.withLock(sessionID)
      )

  const create = (sessionID: string) =>
    Effect.gen(function* () {
      const known = shares.get(sessionID)
      if (known !== undefined) {
        // After a restart no copy counts as complete, so sharing again sends the whole
        // conversation once. The same happens after a failed sending.
        if (!completeCopies.has(sessionID)) yield* sendWhole(sessionID, known)
        return known
      }
      // Fails for an unknown session before the service has made a public copy.
      yield* sessions.get(sessionID)
      const share = yield* ShareService.create(yield* serviceAddress)
      // From here on a public copy exists. If storing or sending fails, it is withdrawn again, and
      // the caller still gets the first error, because a failed withdrawal is only logged.
      yield* Effect.gen(function* () {
        const { address: id, secret, url } = share
        const now = yield* Clock.currentTimeMillis
        const row = { session_id: sessionID, id, secret, url, time_created: now, time_updated: now }
        yield* db`INSERT INTO session_share ${db.insert(row)}`.pipe(db.withTransaction, Effect.orDie)
        // Set before the sending, so that `sync` queues changes that happen meanwhile. Their batch
        // waits for the lock.
        shares.set(sessionID, share)
        yield* sendWhole(sessionID, share)
      }).pipe(Effect.tapCause(() => Effect.ignoreCause(withdraw(sessionID, share), { log: "Warn" })))
      return share
    }).pipe(withSessionLock(sessionID), Effect.uninterruptible, Effect.withSpan("ShareNext.create"))

  const serviceAddress = Effect.gen(function* () {
    const { enterprise } = yield* config.get()
    const address = isRecord(enterprise) ? enterprise["url"] : undefined
    if (typeof address === "string" && isWebAddress(address)) return address
    return yield* new ShareServiceError({ message: "No share service is set up: enterprise.url names none" })
  })

  // Deletes the public copy first, because that needs the secret in the row. If it fails, the row
  // and the map entry remain, and the call can be repeated. Callers hold the session's lock.
  const withdraw = Effect.fnUntraced(function* (sessionID: string, share: Share) {
    yield* ShareService.remove(share)
    yield* db`DELETE FROM session_share WHERE session_id = ${sessionID}`.pipe(db.withTransaction, Effect.orDie)
    shares.delete(sessionID)
  })

  const sendWhole = Effect.fnUntraced(function* (sessionID: string, share: Share) {
    // Marked before the conversation is read. A removal during the sending then clears the mark
    // again, and the next sending is whole too.
    completeCopies.add(sessionID)
    const session = yield* sessions.get(sessionID)
    const storedDiffs = storage.read<readonly FileDiff[]>(["session_diff", sessionID])
    // Only a session with a revert sends its stored diffs. If they can't be read, an empty list is
    // sent.
    const diffs = session.revert === undefined ? [] : yield* Effect.orElseSucceed(storedDiffs, () => [])
    const items = itemsOf(session, yield* history.all(sessionID), diffs)
    yield* ShareService.replace(share, yield* withModel(items))
  })

  const sendQueue = Effect.fnUntraced(function* (sessionID: string) {
    const changes = [...(queues.get(sessionID)?.values() ?? [])]
    // Later changes go into a new queue.
    queues.delete(sessionID)
    // The share may have been withdrawn during the delay or the wait for the lock.
    const share = shares.get(sessionID)
    if (share === undefined) return
    // The queued changes are dropped here, because the conversation is read anew.
    if (!completeCopies.has(sessionID)) return yield* sendWhole(sessionID, share)
    if (changes.length > 0) yield* ShareService.update(share, yield* withModel(changes))
  })

  /** Adds the details of the session's model, because the session's record contains only its name. */
  const withModel = Effect.fnUntraced(function* (items: readonly ShareItem[]) {
    const model = items.find((item) => item.type === "session")?.data.model
    if (model === undefined) return items
    // A model that can't be found is left out, and the other items are still sent.
    const found = yield* Effect.option(providers.getModel(model.providerID, model.id))
    return [...items, ...Option.toArray(Option.map(found, modelItem))]
  })

  const sync = Effect.fn("ShareNext.sync")(function* (sessionID: string, items: readonly ShareItem[]) {
    const isDisabled = (yield* config.get()).share === "disabled"
    if (isDisabled || !shares.has(sessionID)) return
    const known = queues.get(sessionID)
    const queue = known ?? new Map<string, ShareItem>()
    for (const item of items) queue.set(keyOf(item), item)
    // The first change starts the delay, and later ones join its batch: changes after 0 and 0.4
    // seconds are both sent after about 1 second.
    if (known !== undefined) return
    queues.set(sessionID, queue)
    // The lock lies inside the delay, so other sendings needn't wait for that second.
    yield* sendQueue(sessionID).pipe(
      withSessionLock(sessionID),
      Effect.delay("1 second"),
      Effect.catchCause((cause) => Effect.logWarning("share flush failed", { sessionID }, cause)),
      Effect.forkIn(scope)
    )
  })

  const listen = (listener: (sessionID: string, share: Share, event: PublishedEvent) => Effect.Effect<void>) =>
    Effect.acquireRelease(
      events.listen((event) => {
        const sessionID = isRecord(event.data) ? String(event.data["sessionID"]) : ""
        const share = shares.get(sessionID)
        return share === undefined ? Effect.void : listener(sessionID, share, event)
      }),
      (stop) => stop
    )

  // Withdraw the copy of a deleted conversation at once. Its secret is deleted too, so that can't be done later.
  yield* listen((sessionID, share, { type }) => {
    if (type !== Event.SessionDeleted.type) return Effect.void
    // Up to nine attempts, with waits of 1, 2, 4 and so on up to 128 seconds, 255 in total. The
    // lock is held throughout, so a queued sending comes afterwards and finds no share if the
    // withdrawal succeeded.
    return withdraw(sessionID, share).pipe(
      Effect.retry({ times: 8, schedule: Schedule.exponential("1 second") }),
      withSessionLock(sessionID),
      Effect.catchCause((cause) => Effect.logError("a deleted session is still shared", { url: share.url }, cause)),
      Effect.forkIn(scope),
      Effect.asVoid
    )
  })

  return ShareNext.of({
    create,
    remove: Effect.fn("ShareNext.remove")(
      function* (sessionID) {
        // Looked up under the lock, so a `create` in progress has finished and its share is found.
        const share = shares.get(sessionID)
        if (share !== undefined) yield* withdraw(sessionID, share)
      },
      (work, sessionID) => Effect.uninterruptible(withSessionLock(sessionID)(work))
    ),
    init: Effect.fn("ShareNext.init")(function* () {
      const instance = yield* currentInstance
      const followChanges = listen((sessionID, _, event) => {
        // Each instance follows only the events of its own directory, so that two open instances
        // don't both queue a change.
        const change = event.location?.directory === instance.directory ? changeOf(event) : undefined
        if (change === undefined) return Effect.void
        // No item can express a deletion, so the copy is marked as incomplete, and the empty
        // `sync` leads to a sending of the whole conversation.
        if (change === "removal") completeCopies.delete(sessionID)
        const changes = sync(sessionID, change === "removal" ? [] : [change])
        return Effect.provideService(changes, InstanceRef, instance)
      })
      // The listener ends with the instance, though the service lives on.
      yield* Scope.provide(followChanges, instance.scope)
    }),
    sync
  })
}
