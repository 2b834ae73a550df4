// The public catalogue of models. It is fetched from a configured URL, cached in a file, and refreshed every hour.

import { join } from "node:path"
import { Clock, Context, Data, Effect, Layer, Schedule, Semaphore } from "effect"
import { Event } from "#common/records/event.ts"
import { type Feed, readFeed } from "#server/provider/catalox/record.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { fetchWithoutTimeout } from "#server/runtime/fetch-without-timeout.ts"
import { Flock } from "#server/runtime/file/directory-lock.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Flag } from "#server/runtime/flag.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { channel, version } from "#server/runtime/version.ts"

export interface CataloxSettings {
  /** The catalogue's base URL. Without one, nothing is fetched. */
  readonly url?: string
  /** A local file to read instead. */
  readonly path?: string
  /** Uses the cached file only. */
  readonly isOffline?: boolean
}

export class Catalox extends Context.Service<
  Catalox,
  {
    /** Returns an empty catalogue if none is available. */
    readonly get: () => Effect.Effect<Feed>
    /** Changes whenever another catalogue has been loaded. */
    readonly revision: () => number
    /** Fetches the catalogue if the cached one is old or `force` is set. If that fails, the old one stays in use. */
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
  const loadLock = yield* Semaphore.make(1)
  const cacheFile = url === undefined ? undefined : join(Path.cache, `models-${Hash.fast(url)}.json`)
  let loadedFeed: Feed | undefined
  let failures = 0
  let revision = 0

  const isFresh = (file: string) =>
    Effect.gen(function* () {
      return (yield* Clock.currentTimeMillis) - (yield* fs.stat(file)).modifiedMs < maxAgeMs
    }).pipe(Effect.orElseSucceed(() => false))

  const read = (file: string) => Effect.flatMap(fs.readFileString(file), parse)

  const fetchAndWrite = Effect.fn("Catalox.fetchAndWrite")(function* (address: string, file: string) {
    const text = yield* fetchApi(address)
    // Parsed first, so that an invalid response doesn't replace a valid cache.
    const feed = yield* parse(text)
    yield* fs.writeWithDirs(file, text)
    return feed
  })

  /** Deletes the cache file if it is invalid. A file that the user has configured is never deleted. */
  const readCache = (file: string) =>
    Effect.flatMap(fs.readFileString(file), (text) =>
      Effect.tapError(parse(text), () => Effect.ignore(fs.remove(file)))
    )

  const load = Effect.gen(function* () {
    const stored = path !== undefined ? read(path) : cacheFile !== undefined ? readCache(cacheFile) : Effect.undefined
    const feed = yield* Effect.orElseSucceed(stored, () => undefined)
    if (feed !== undefined) return feed
    if (path !== undefined) yield* Effect.logWarning("the model catalogue cannot be read", { path })
    if (url === undefined || cacheFile === undefined || isOffline) return {}
    // Another process may have fetched the catalogue while this one waited for the lock.
    const fetched = Effect.catch(read(cacheFile), () => fetchAndWrite(url, cacheFile))
    return yield* Effect.timeout(Flock.withLock(lockKey(cacheFile), fetched), firstLoadMs)
  })

  const get = Effect.fn("Catalox.populate")(function* () {
    const failuresBefore = failures
    const loadOnce = Effect.gen(function* () {
      if (loadedFeed !== undefined) return loadedFeed
      // Callers that have waited for a failed load don't start another one.
      if (failures > failuresBefore) return {}
      loadedFeed = yield* load
      revision++
      return loadedFeed
    })
    return yield* loadOnce.pipe(
      Effect.tapError(() => Effect.sync(() => failures++)),
      loadLock.withPermit,
      Effect.catch((error) => Effect.as(logFailure(error), {}))
    )
  })

  const renew = Effect.fn("Catalox.refresh")(function* (force: boolean) {
    if (url === undefined || cacheFile === undefined || isOffline) return
    const isDue = force ? Effect.succeed(true) : Effect.map(isFresh(cacheFile), (fresh) => !fresh)
    if (!(yield* isDue)) return
    // Another process may have fetched the catalogue while this one waited for the lock.
    yield* Flock.withLock(lockKey(cacheFile), Effect.when(fetchAndWrite(url, cacheFile), isDue))
    // Waits for a load in progress, which may have read the old file.
    yield* loadLock.withPermit(Effect.sync(() => (loadedFeed = undefined)))
    revision++
    yield* events.publish(Event.CatalogRefreshed, {})
  }, Effect.tapError(logFailure))

  if (url !== undefined && !isOffline) {
    const renewed = Effect.retry(renew(false), Schedule.spaced("5 minutes"))
    yield* Effect.forkScoped(Effect.repeat(renewed, Schedule.spaced("60 minutes")))
  }
  return Catalox.of({ get, revision: () => revision, refresh: (force = false) => Effect.ignore(renew(force)) })
}

const maxAgeMs = 5 * 60_000
/** The first prompt waits for this load. Configured providers work without a catalogue. */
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
        const response = await fetchWithoutTimeout(`${address}/api.json`, { signal, headers })
        return { ok: response.ok, status: response.status, text: await response.text() }
      },
      catch: (error) => new FetchError({ message: errorMessage(error) })
    })
    return ok ? text : yield* new FetchError({ message: `The catalogue answered ${status}`, status })
  },
  Effect.retry({ times: 2, while: isTransient, schedule: Schedule.jittered(Schedule.exponential("200 millis")) }),
  Effect.timeout("10 seconds")
)
