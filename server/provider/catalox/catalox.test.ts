/*
 * Runs the catalogue service against a local HTTP server and real cache files, with only the event
 * service mocked. Each test that fetches starts its own server, whose URL also determines the
 * cache file, and changes the server's answer or status between steps. Every service is built from
 * a fresh layer, so what one instance knows of another's work comes from the file. The age of that
 * file is controlled by setting its modification time. The list of published events is shared by
 * the whole module.
 */
import { existsSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { Catalox, type CataloxSettings } from "#server/provider/catalox/catalox.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"

const feed = (id: string) => ({ [id]: { id, name: id, models: {} } })
/**
 * Must be built just as the service builds it. Otherwise the tests would age, damage or delete a
 * file that the service doesn't read.
 */
const cacheFile = (url: string) => join(Path.cache, `models-${Hash.fast(url)}.json`)

/** A catalogue server that responds with the current value of `answer`. */
const startCatalogue = Effect.acquireRelease(
  Effect.promise(async () => {
    // Mutable on purpose: the handler reads `answer` and `status` anew for each request.
    const catalogue = { url: "", requests: 0, answer: JSON.stringify(feed("first")), status: 200 }
    const server = createServer((_, response) => {
      catalogue.requests++
      response.writeHead(catalogue.status).end(catalogue.answer)
    })
    // Port 0 lets the system choose a free port, so the URL is known only after listening has
    // begun.
    await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready))
    catalogue.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    return { catalogue, server }
  }),
  ({ catalogue, server }) =>
    Effect.promise(async () => {
      rmSync(cacheFile(catalogue.url), { force: true })
      // `close` calls back only when all connections have ended, and connections kept alive by
      // fetch would delay that.
      server.closeAllConnections()
      await new Promise((closed) => server.close(closed))
    })
).pipe(Effect.map(({ catalogue }) => catalogue))

const published: string[] = []
/**
 * The cast satisfies the mocked signature, as `push` returns a number.
 */
const publish = ({ type }: { readonly type: string }) => Effect.sync(() => published.push(type) as never)
const services = Layer.merge(FSUtil.layer, Layer.mock(EventV2, { publish }))

/** Uses a new service, as another server process would. */
const known = (settings: CataloxSettings) =>
  Catalox.use((catalox) => Effect.map(catalox.get(), Object.keys)).pipe(
    Effect.provide(Layer.fresh(Catalox.layerWith(settings))),
    Effect.provide(services)
  )

it.live("fetches the catalogue once for concurrent servers, and again when the cache is old", () =>
  Effect.gen(function* () {
    const catalogue = yield* startCatalogue
    const { url } = catalogue
    const all = yield* Effect.all([known({ url }), known({ url }), known({ url })], { concurrency: 3 })
    assert.deepStrictEqual(all, [["first"], ["first"], ["first"]])
    // Each of the three services has a first load and a background refresh that could fetch. All
    // of them look at the cache again under the file lock, so one request serves all.
    assert.strictEqual(catalogue.requests, 1)

    catalogue.answer = JSON.stringify(feed("second"))
    // Only a description: each `yield*` below builds a new service, which has nothing in memory
    // and reads the file.
    const refreshed = Catalox.use((catalox) =>
      Effect.andThen(catalox.refresh(), Effect.map(catalox.get(), Object.keys))
    ).pipe(Effect.provide(Layer.fresh(Catalox.layerWith({ url }))), Effect.provide(services))
    // The cache was written a moment ago and counts as fresh, so the new answer isn't fetched yet.
    assert.deepStrictEqual(yield* refreshed, ["first"])
    // A modification time of 0 makes the file far older than the five minutes for which it counts
    // as fresh.
    utimesSync(cacheFile(url), 0, 0)
    assert.deepStrictEqual(yield* refreshed, ["second"])

    // For example the login page of a hotel's network.
    catalogue.answer = "<html>Welcome</html>"
    utimesSync(cacheFile(url), 0, 0)
    // The response fails to parse before anything is written, so the previous file survives and is
    // read again.
    assert.deepStrictEqual(yield* refreshed, ["second"])
    assert.deepStrictEqual(yield* known({ url, isOffline: true }), ["second"])
  }).pipe(Effect.scoped)
)

it.live("fetches a fresh catalogue again when forced to, and publishes an event", () =>
  Effect.gen(function* () {
    const catalogue = yield* startCatalogue
    writeFileSync(cacheFile(catalogue.url), JSON.stringify(feed("old")))
    published.length = 0
    yield* Effect.gen(function* () {
      const { get, refresh } = yield* Catalox
      yield* refresh()
      // Neither the plain refresh nor the background one is due for a file just written, so no
      // event appears.
      assert.deepStrictEqual([Object.keys(yield* get()), published], [["old"], []])
      yield* refresh(true)
      // The forced refresh also drops the feed held in memory. Without that, `get` would still
      // return `old`.
      assert.deepStrictEqual([Object.keys(yield* get()), published], [["first"], ["catalox.refreshed"]])
    }).pipe(Effect.provide(Layer.fresh(Catalox.layerWith({ url: catalogue.url }))), Effect.provide(services))
  }).pipe(Effect.scoped)
)

it.live("returns an empty catalogue if fetching fails, and retries on the next call", () =>
  Effect.gen(function* () {
    const catalogue = yield* startCatalogue
    const { url } = catalogue
    catalogue.status = 500
    yield* Effect.gen(function* () {
      const { get } = yield* Catalox
      // The first caller's load fails, and the two waiting for it return the empty catalogue
      // instead of loading in turn.
      assert.deepStrictEqual(yield* Effect.all([get(), get(), get()], { concurrency: 3 }), [{}, {}, {}])
      // Three attempts by the load that all callers have waited for, and three by the background refresh.
      assert.isAtMost(catalogue.requests, 6)
      catalogue.status = 200
      // The failure isn't remembered for later calls, so the same service recovers without a
      // restart.
      assert.containsAllKeys(yield* get(), ["first"])
    }).pipe(Effect.provide(Layer.fresh(Catalox.layerWith({ url }))), Effect.provide(services))
  }).pipe(Effect.scoped)
)

it.live("deletes a damaged cache, and doesn't retry after status 404 or when offline", () =>
  Effect.gen(function* () {
    const catalogue = yield* startCatalogue
    const { url } = catalogue
    writeFileSync(cacheFile(url), '{"first":')
    // Being offline rules out a fetch that could replace the damaged file, so its absence below
    // shows that it was deleted.
    assert.deepStrictEqual(yield* known({ url, isOffline: true }), [])
    assert.isFalse(existsSync(cacheFile(url)))

    catalogue.status = 404
    yield* Catalox.use(({ refresh }) => refresh(true)).pipe(
      Effect.provide(Layer.fresh(Catalox.layerWith({ url, isOffline: true }))),
      Effect.provide(services)
    )
    assert.strictEqual(catalogue.requests, 0)
    // A valid, fresh cache keeps the background refresh from fetching, so the count below belongs
    // to the forced refresh alone.
    writeFileSync(cacheFile(url), "{}")
    yield* Catalox.use(({ refresh }) => refresh(true)).pipe(
      Effect.provide(Layer.fresh(Catalox.layerWith({ url }))),
      Effect.provide(services)
    )
    assert.strictEqual(catalogue.requests, 1)
  }).pipe(Effect.scoped)
)

it.live("reads a configured file, and works without file and URL", () =>
  Effect.gen(function* () {
    const path = join(tmpdir(), "目录.json")
    writeFileSync(path, JSON.stringify(feed("own")))
    assert.deepStrictEqual(yield* known({ path }), ["own"])
    writeFileSync(path, "{")
    // A damaged configured file gives an empty catalogue rather than an error.
    assert.deepStrictEqual(yield* known({ path }), [])
    const before = readdirSync(Path.cache)
    assert.deepStrictEqual(yield* known({}), [])
    // Without a URL there is no cache file name, so the directory must stay as it was.
    assert.deepStrictEqual(readdirSync(Path.cache), before)
  })
)
