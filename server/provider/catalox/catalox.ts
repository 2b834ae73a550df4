// The public catalogue of models: fetched from the address that the user names, kept in a file, renewed every hour.

import { join } from "node:path"
import { Clock, Context, Data, Effect, Layer, Schedule, Semaphore } from "effect"
import { Event } from "#common/event.ts"
import { type Feed, readFeed } from "#server/provider/catalox/record.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { Flock } from "#server/runtime/file/directory-lock.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Flag } from "#server/runtime/flag.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { send } from "#server/runtime/send.ts"
import { channel, version } from "#server/runtime/version.ts"

export interface CataloxSettings {
  /** The address of a catalogue; without one, there is nothing to fetch. */
  readonly url?: string
  /** A file to read in its place. */
  readonly path?: string
  /** Leaves it at what has been fetched before. */
  readonly isOffline?: boolean
}

export class Catalox extends Context.Service<
  Catalox,
  {
    /** Empty as long as no catalogue can be had. */
    readonly get: () => Effect.Effect<Feed>
    /** Changes when there is another catalogue, or one at last. */
    readonly revision: () => number
    /** Fetches the feed, unless what is there is fresh and nobody insists. A failure leaves everything as it was. */
    readonly refresh: (force?: boolean) => Effect.Effect<void>
  }
>()("@kestrune/Catalox") {
  static readonly layerWith = (settings: CataloxSettings) =>
    Layer.effect(
      Catalox,
      Effect.gen(() => make(settings))
    )

  static readonly layer = Layer.suspend(() => {
    const { KESTRUNE_MODELS_URL: url, KESTRUNE_MODELS_PATH: path, KESTRUNE_DISABLE_MODELS_FETCH: isOffline } = Flag
    return Catalox.layerWith({ ...(url && { url }), ...(path && { path }), isOffline })
  })
  static readonly node = LayerNode.make({
    service: Catalox,
    layer: Catalox.layer,
    dependencies: [EventV2.node, FSUtil.node]
  })
}

function* make({ url, path, isOffline = false }: CataloxSettings) {
  const fs = yield* FSUtil
  const events = yield* EventV2
  const loading = yield* Semaphore.make(1)
  const cacheFile = url === undefined ? undefined : join(Path.cache, `models-${Hash.fast(url)}.json`)
  let known: Feed | undefined
  let failures = 0
  let revision = 0

  const isFresh = (file: string) =>
    Effect.gen(function* () {
      return (yield* Clock.currentTimeMillis) - (yield* fs.stat(file)).modifiedMs < freshMs
    }).pipe(Effect.orElseSucceed(() => false))

  const read = (file: string) => Effect.flatMap(fs.readFileString(file), parse)

  const fetchAndWrite = Effect.fn("Catalox.fetchAndWrite")(function* (address: string, file: string) {
    const text = yield* fetchApi(address)
    // What can't be read must not replace what can.
    const feed = yield* parse(text)
    yield* fs.writeWithDirs(file, text)
    return feed
  })

  /** Only our own file is thrown away when it makes no sense. */
  const readCache = (file: string) =>
    Effect.flatMap(fs.readFileString(file), (text) =>
      Effect.tapError(parse(text), () => Effect.ignore(fs.remove(file)))
    )

  const load = Effect.gen(function* () {
    const kept = path !== undefined ? read(path) : cacheFile !== undefined ? readCache(cacheFile) : Effect.undefined
    const feed = yield* Effect.orElseSucceed(kept, () => undefined)
    if (feed !== undefined) return feed
    if (path !== undefined) yield* Effect.logWarning("the model catalogue cannot be read", { path })
    if (url === undefined || cacheFile === undefined || isOffline) return {}
    // Another process may have fetched it while this one waited.
    const fetched = Effect.catch(read(cacheFile), () => fetchAndWrite(url, cacheFile))
    return yield* Effect.timeout(Flock.withLock(lockKey(cacheFile), fetched), firstLoadMs)
  })

  const get = Effect.fn("Catalox.populate")(function* () {
    const failuresBefore = failures
    const answer = Effect.gen(function* () {
      if (known !== undefined) return known
      // Whoever has waited for a load that failed does not wait for the next one too.
      if (failures > failuresBefore) return {}
      known = yield* load
      revision++
      return known
    })
    return yield* answer.pipe(
      Effect.tapError(() => Effect.sync(() => failures++)),
      loading.withPermit,
      Effect.catch((error) => Effect.as(logFailure(error), {}))
    )
  })

  const renew = Effect.fn("Catalox.refresh")(function* (force: boolean) {
    if (url === undefined || cacheFile === undefined || isOffline) return
    const isDue = force ? Effect.succeed(true) : Effect.map(isFresh(cacheFile), (fresh) => !fresh)
    if (!(yield* isDue)) return
    // Another process may have fetched it while this one waited.
    yield* Flock.withLock(lockKey(cacheFile), Effect.when(fetchAndWrite(url, cacheFile), isDue))
    // A load that is under way may have read the old file.
    yield* loading.withPermit(Effect.sync(() => (known = undefined)))
    revision++
    yield* events.publish(Event.CatalogueRefreshed, {})
  }, Effect.tapError(logFailure))

  if (url !== undefined && !isOffline) {
    const renewed = Effect.retry(renew(false), Schedule.spaced("5 minutes"))
    yield* Effect.forkScoped(Effect.repeat(renewed, Schedule.spaced("60 minutes")))
  }
  return Catalox.of({ get, revision: () => revision, refresh: (force = false) => Effect.ignore(renew(force)) })
}

const freshMs = 5 * 60_000
/** The first prompt waits for it, and configured providers work without it. */
const firstLoadMs = 15_000

const lockKey = (file: string) => `catalox:${file}`

const parse = (text: string) => Effect.try({ try: () => readFeed(text), catch: (error) => error })

const logFailure = (error: unknown) => Effect.logError("Failed to fetch catalox", { error: errorMessage(error) })

class FetchError extends Data.TaggedError("Catalox.FetchError")<{
  readonly message: string
  readonly status?: number
}> {}

const isTransient = ({ status }: FetchError) =>
  status === undefined || status === 408 || status === 429 || status >= 500

const fetchApi = Effect.fn("Catalox.fetchApi")(
  function* (address: string) {
    const headers = { "user-agent": `kestrune/${channel}/${version}/${Flag.KESTRUNE_CLIENT}` }
    const { ok, status, text } = yield* Effect.tryPromise({
      try: async (signal) => {
        const response = await send(`${address}/api.json`, { signal, headers })
        return { ok: response.ok, status: response.status, text: await response.text() }
      },
      catch: (error) => new FetchError({ message: errorMessage(error) })
    })
    return ok ? text : yield* new FetchError({ message: `The catalogue answered ${status}`, status })
  },
  Effect.retry({ times: 2, while: isTransient, schedule: Schedule.jittered(Schedule.exponential("200 millis")) }),
  Effect.timeout("10 seconds")
)
