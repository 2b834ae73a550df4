import { mkdtempSync, realpathSync, symlinkSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect, Fiber, Latch, Layer, Scope } from "effect"
import type { GlobalEvent } from "#common/records/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { InstanceBootstrap, InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { projectIn } from "#test/instance.ts"

/** A store whose instances open and close slowly, and record both in `diary`. */
function makeStore(check: Effect.Effect<void, Error> = Effect.void, ending = Effect.sleep("5 millis")) {
  const diary: string[] = []
  const bootstrap = Layer.succeed(InstanceBootstrap, {
    locate: (directory) => Effect.succeed({ worktree: directory, project: projectIn(directory) }),
    stop: () => Effect.void,
    run: Effect.fnUntraced(function* () {
      const { scope } = yield* currentInstance
      diary.push("opening")
      yield* Effect.sleep("100 millis")
      yield* Effect.orDie(check)
      yield* Scope.addFinalizer(
        scope,
        Effect.andThen(
          ending,
          Effect.sync(() => diary.push("closed"))
        )
      )
      diary.push("open")
    })
  })
  return { diary, layer: LayerNode.compile(InstanceStore.node, [[InstanceBootstrap.node, bootstrap]]) }
}

const directory = realpathSync(mkdtempSync(join(tmpdir(), "论文 ")))

describe("load", () => {
  it.live("opens one instance for concurrent callers, even with different paths", () => {
    const { diary, layer } = makeStore()
    const link = `${directory}-link`
    symlinkSync(directory, link)
    return Effect.gen(function* () {
      const { load } = yield* InstanceStore
      const paths = Array.from({ length: 20 }, (_, index) => (index % 2 === 0 ? directory : link))
      const instances = yield* Effect.forEach(paths, (path) => load({ directory: path }), { concurrency: "unbounded" })
      assert.strictEqual(new Set(instances).size, 1)
      assert.strictEqual(instances[0]!.directory, directory)
      assert.deepStrictEqual(diary, ["opening", "open"])
    }).pipe(
      Effect.provide(layer),
      Effect.tap(() => Effect.sync(() => assert.deepStrictEqual(diary, ["opening", "open", "closed"])))
    )
  })

  it.live("continues to open if the first caller is interrupted", () => {
    const { diary, layer } = makeStore()
    return Effect.gen(function* () {
      const { load } = yield* InstanceStore
      yield* Effect.timeoutOption(load({ directory }), "1 millis")
      yield* load({ directory })
      assert.deepStrictEqual(diary, ["opening", "open"])
    }).pipe(Effect.provide(layer))
  })

  it.live("retries after a failed start", () => {
    let attempts = 0
    const { layer } = makeStore(Effect.suspend(() => (++attempts === 1 ? Effect.fail(new Error("bad")) : Effect.void)))
    return Effect.gen(function* () {
      const { load } = yield* InstanceStore
      const first = yield* Effect.all([Effect.exit(load({ directory })), Effect.exit(load({ directory }))], {
        concurrency: "unbounded"
      })
      assert.deepStrictEqual(
        first.map(({ _tag }) => _tag),
        ["Failure", "Failure"]
      )
      assert.strictEqual((yield* load({ directory })).directory, directory)
      assert.strictEqual(attempts, 2)
    }).pipe(Effect.provide(layer))
  })
})

describe("dispose", () => {
  it.live("opens the next instance after the old one is closed, and publishes events", () => {
    const { diary, layer } = makeStore()
    const heard: GlobalEvent[] = []
    const listen = (event: GlobalEvent) => void heard.push(event)
    return Effect.gen(function* () {
      const { load, dispose, disposeAll } = yield* InstanceStore
      const old = yield* load({ directory })
      const [, next] = yield* Effect.all([dispose(old), load({ directory })], { concurrency: "unbounded" })
      assert.notStrictEqual(next, old)
      assert.deepStrictEqual(diary, ["opening", "open", "closed", "opening", "open"])
      yield* dispose(old)
      assert.strictEqual(yield* load({ directory }), next)

      GlobalBus.on(listen)
      yield* disposeAll()
      assert.deepStrictEqual(
        heard
          .map((event) => [event.directory, event.payload])
          .map(([place, payload]) => [place, { ...(payload as object), id: "" }]),
        [
          [directory, { id: "", type: "server.instance.disposed", properties: { directory } }],
          ["global", { id: "", type: "global.disposed", properties: {} }]
        ]
      )
    }).pipe(Effect.provide(layer), Effect.ensuring(Effect.sync(() => GlobalBus.off(listen))))
  })

  it.live("opens the next instance only after the old one is closed, even if all are disposed twice", () => {
    const ended = Latch.makeUnsafe()
    const { diary, layer } = makeStore(Effect.void, Effect.asVoid(ended.await))
    return Effect.gen(function* () {
      const { load, disposeAll } = yield* InstanceStore
      const enter = Effect.ignore(load({ directory }))
      yield* enter
      const begun = yield* Effect.forEach([disposeAll(), enter, disposeAll(), enter], (work) =>
        Effect.tap(Effect.forkChild(work), Effect.sleep("10 millis"))
      )
      yield* ended.open
      yield* Fiber.joinAll(begun)
      assert.deepStrictEqual(diary, ["opening", "open", "closed", "opening", "open"])
    }).pipe(Effect.provide(layer))
  })

  it.live("callers that wait for a start get the next instance if this one is disposed", () => {
    const started = Latch.makeUnsafe()
    const hangsOnce = Effect.suspend(() => (started.openUnsafe() ? Effect.never : Effect.void))
    const { diary, layer } = makeStore(hangsOnce)
    return Effect.gen(function* () {
      const { load, disposeAll } = yield* InstanceStore
      const [instance] = yield* Effect.all([load({ directory }), Effect.andThen(started.await, disposeAll())], {
        concurrency: "unbounded"
      })
      assert.strictEqual(yield* load({ directory }), instance)
      assert.deepStrictEqual(diary, ["opening", "opening", "open"])
    }).pipe(Effect.provide(layer))
  })
})
