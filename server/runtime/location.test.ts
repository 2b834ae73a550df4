import { assert, it } from "@effect/vitest"
import { Context, Effect, Exit, Layer } from "effect"
import { TestClock } from "effect/testing"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { buildLocationServiceMap, Location, LocationServiceMap } from "#server/runtime/location.ts"

class Place extends Context.Service<Place, string>()("test/Place") {}

/** An application with one location service, which stands on the event bus and so on the database. */
const application = (fails: () => boolean = () => false) => {
  const diary: Array<string> = []
  const note = (text: string) => Effect.sync(() => void diary.push(text))
  const place = LayerNode.makeLocationNode({
    service: Place,
    layer: Layer.effect(
      Place,
      Effect.gen(function* () {
        const { directory, workspaceID = "" } = yield* Location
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

const at = (directory: string, workspace = {}) =>
  LocationServiceMap.use(({ get }) => get({ directory, ...workspace, project: { id: "p", directory } }))

it.effect("builds a location once for all its users, and the database once for all locations", () => {
  const { diary, layer } = application()
  const users = [at("/甲"), at("/甲"), at("/乙"), at("/甲", { workspaceID: "@wrk" })]
  return Effect.gen(function* () {
    yield* Effect.scoped(Effect.all(users, { concurrency: "unbounded" }))
    assert.sameMembers(diary, ["database", "open /甲", "open /乙", "open /甲@wrk"])
  }).pipe(Effect.provide(layer))
})

it.effect("closes a location after an idle hour or when it is invalidated, but never under a user", () => {
  const { diary, layer } = application()
  return Effect.gen(function* () {
    yield* Effect.scoped(Effect.andThen(at("/甲"), TestClock.adjust("2 hours")))
    yield* TestClock.adjust("59 minutes")
    assert.notInclude(diary, "close /甲")
    yield* TestClock.adjust("2 minutes")
    assert.include(diary, "close /甲")

    yield* Effect.gen(function* () {
      yield* at("/乙")
      yield* (yield* LocationServiceMap).invalidate("/乙")
      assert.notInclude(diary, "close /乙")
    }).pipe(Effect.scoped)
    assert.include(diary, "close /乙")
  }).pipe(Effect.provide(layer))
})

it.effect("doesn't keep a build that has failed", () => {
  let attempts = 0
  const { layer } = application(() => attempts++ === 0)
  return Effect.gen(function* () {
    assert.isTrue(Exit.isFailure(yield* Effect.exit(at("/甲"))))
    assert.strictEqual(Context.getUnsafe(yield* at("/甲"), Place), "/甲")
  }).pipe(Effect.scoped, Effect.provide(layer))
})
