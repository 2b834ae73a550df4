/*
 * Checks how location services are built, shared, closed and rebuilt, mostly by reading a diary
 * that layers write to. One helper compiles an application with a single location service and an
 * in-memory database; another asks the map for the services of a directory. Services stay in use
 * until the caller's scope closes, so the place of `Effect.scoped` in a test decides when a
 * location becomes idle.
 */
import { resolve } from "node:path"
import { assert, it } from "@effect/vitest"
import { Context, Effect, Exit, Layer } from "effect"
import { TestClock } from "effect/testing"
import { Event } from "#common/records/event.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"
import { InstanceBootstrap } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { buildLocationServiceMap, Location, LocationReplaced, LocationServiceMap } from "#server/runtime/location.ts"
import { projectIn } from "#test/instance.ts"

class Place extends Context.Service<Place, string>()("test/Place") {}
class Second extends Context.Service<Second, string>()("test/Second") {}
class Shared extends Context.Service<Shared, string>()("test/Shared") {}
class Late extends Context.Service<Late, string>()("test/Late") {}

/** An application with one location service, which depends on the event bus and so on the database. */
function application(fails: () => boolean = () => false) {
  const diary: string[] = []
  const note = (text: string) => Effect.sync(() => void diary.push(text))
  const place = LayerNode.makeLocationNode({
    service: Place,
    layer: Layer.effect(
      Place,
      Effect.gen(function* () {
        const { directory, workspaceID = "" } = yield* Location
        // Lets the other callers ask for the same location while its build is still unfinished.
        yield* Effect.yieldNow
        if (fails()) return yield* Effect.die("no such folder")
        yield* Effect.acquireRelease(note(`open ${directory}${workspaceID}`), () => note(`close ${directory}`))
        return directory
      })
    ),
    dependencies: [EventV2Bridge.node, Location.node]
  })
  const layer = LayerNode.compile(LayerNode.group([EventV2Bridge.node, LocationServiceMap.node]), [
    [Database.node, Layer.tap(Database.at(":memory:"), () => note("database"))],
    [LocationServiceMap.node, buildLocationServiceMap(place)]
  ])
  return { diary, layer }
}

/**
 * Each call makes a new location object, so callers share services only if the map matches keys by
 * content, not by reference.
 */
const at = (directory: string, workspace = {}) =>
  LocationServiceMap.use(({ get }) => get({ directory, ...workspace, project: { id: "p", directory } }))

it.effect("builds the services of a location once for all callers, and the database once for all locations", () => {
  const { diary, layer } = application()
  // Four requests but three locations: the first two are equal, and the workspace makes the fourth
  // a location of its own.
  const users = [at("/甲"), at("/甲"), at("/乙"), at("/甲", { workspaceID: "@wrk" })]
  return Effect.gen(function* () {
    yield* Effect.scoped(Effect.all(users, { concurrency: "unbounded" }))
    // Locations are built concurrently, so the order is left open. Duplicates still count: a
    // second "database" or "open /甲" would fail.
    assert.sameMembers(diary, ["database", "open /甲", "open /乙", "open /甲@wrk"])
  }).pipe(Effect.provide(layer))
})

it.effect("closes a location after an hour without use or when it is invalidated, but not while it is in use", () => {
  const { diary, layer } = application()
  return Effect.gen(function* () {
    // Two hours exceed the idle time of 60 minutes, but the scope is still open. Idle time starts
    // when it closes: after 59 minutes the location is still there, and 2 more make 61.
    yield* Effect.scoped(Effect.andThen(at("/甲"), TestClock.adjust("2 hours")))
    yield* TestClock.adjust("59 minutes")
    assert.notInclude(diary, "close /甲")
    yield* TestClock.adjust("2 minutes")
    assert.include(diary, "close /甲")

    yield* Effect.gen(function* () {
      yield* at("/乙")
      // The map drops the location at once, yet the close note appears only after the surrounding
      // scope has ended.
      yield* (yield* LocationServiceMap).invalidate("/乙")
      assert.notInclude(diary, "close /乙")
    }).pipe(Effect.scoped)
    assert.include(diary, "close /乙")
  }).pipe(Effect.provide(layer))
})

it.effect("retries after a failed build", () => {
  let attempts = 0
  const { layer } = application(() => attempts++ === 0)
  return Effect.gen(function* () {
    // The failed entry has to leave the map here. Otherwise the next line would get the same
    // failure again, as the scope is still open.
    assert.isTrue(Exit.isFailure(yield* Effect.exit(at("/甲"))))
    assert.strictEqual(Context.getUnsafe(yield* at("/甲"), Place), "/甲")
  }).pipe(Effect.scoped, Effect.provide(layer))
})

it.effect("loads the second runtime on first use, and builds no service twice", () => {
  const diary: string[] = []
  const noted = <Id, Shape>(service: Context.Service<Id, Shape>, shape: Shape) =>
    Layer.effect(
      service,
      Effect.sync(() => {
        diary.push(service.key)
        return shape
      })
    )
  // Used by the application, by `place` and by both nodes of the second runtime, so a single
  // "test/Shared" in the diary proves that they share one build.
  const shared = LayerNode.makeGlobalNode({ service: Shared, layer: noted(Shared, "shared") })
  const late = LayerNode.makeGlobalNode({ service: Late, layer: noted(Late, "late"), dependencies: [shared] })
  const place = LayerNode.makeLocationNode({ service: Place, layer: noted(Place, "place"), dependencies: [shared] })
  const second = LayerNode.makeLocationNode({
    service: Second,
    layer: Layer.effect(
      Second,
      Effect.gen(function* () {
        const { directory, project } = yield* Location
        return [directory, project.id, yield* Place, yield* Late, yield* Shared].join(" ")
      })
    ),
    dependencies: [Location.node, place, LayerNode.unbound(Late, "global"), shared]
  })
  const locate = (directory: string) => Effect.succeed({ worktree: directory, project: projectIn(directory) })
  // One compiler serves the application and the second runtime, so a node they share becomes the
  // same layer and isn't built again.
  const compile = LayerNode.compiler()
  const layer = compile(LayerNode.group([shared, LocationServiceMap.node]), [
    [InstanceBootstrap.node, Layer.mock(InstanceBootstrap, { locate })],
    [
      LocationServiceMap.node,
      buildLocationServiceMap(place, {
        load: async () => ({
          services: second,
          slots: [[LayerNode.unbound(Late, "global"), late]],
          ready: Effect.sync(() => void diary.push("ready"))
        }),
        compile
      })
    ]
  ])
  return Effect.gen(function* () {
    yield* at("/甲")
    assert.deepStrictEqual(diary, ["test/Shared", "test/Place"])
    const runtime = LocationServiceMap.use((locations) => locations.runtime({ directory: "/甲" }))
    const [context] = yield* Effect.all([runtime, runtime], { concurrency: "unbounded" })
    assert.strictEqual(Context.getUnsafe(context, Second), `${resolve("/甲")} p place late shared`)
    assert.strictEqual(Context.getUnsafe(context, Late), "late")
    assert.deepStrictEqual(diary, ["test/Shared", "test/Place", "test/Late", "ready"])

    // Disposal runs in a forked fiber, so the test waits for the latch before it asks again. The
    // map drops the location before opening the latch, so the next call can't get the old context.
    GlobalBus.emit({ payload: { type: Event.GlobalDisposed.type, properties: {} } })
    yield* Context.getUnsafe(context, LocationReplaced).await
    assert.notStrictEqual(yield* runtime, context)
  }).pipe(Effect.scoped, Effect.provide(layer))
})
