// Opens and closes directory instances.

import { resolve } from "node:path"
import { Context, Effect, Exit, Fiber, Latch, Layer, Scope } from "effect"
import { generateID } from "#common/identifier.ts"
import { Event } from "#common/records/event.ts"
import { GlobalBus } from "#server/runtime/event/global-bus.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { type Instance, InstanceRef } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/** Functions of later services that an instance needs when it opens and closes. `app.ts` provides them. */
export class InstanceBootstrap extends Context.Service<
  InstanceBootstrap,
  {
    /** Finds the project and working tree of a directory. */
    readonly locate: (directory: string) => Effect.Effect<Pick<Instance, "worktree" | "project">>
    /** Starts the services of a new instance, inside the instance. Dies if one can't start. */
    readonly run: () => Effect.Effect<void>
    /** Stops running work of an instance, inside the instance and before its services are closed. */
    readonly stop: () => Effect.Effect<void>
  }
>()("@kestrune/InstanceBootstrap") {
  static readonly node = LayerNode.unbound(InstanceBootstrap, "global")
}

export class InstanceStore extends Context.Service<
  InstanceStore,
  {
    /** Opens the instance of a directory on first use. A failure affects all waiting callers; the next one retries. */
    readonly load: (input: { readonly directory: string }) => Effect.Effect<Instance>
    /** Runs an operation inside the instance of a directory. */
    readonly provide: <A, E, R>(
      input: { readonly directory: string },
      operation: Effect.Effect<A, E, R>
    ) => Effect.Effect<A, E, R>
    /** Closes the instance. The next request opens a new one. */
    readonly dispose: (instance: Instance) => Effect.Effect<void>
    /** Closes the instance of a directory, if it has one. */
    readonly disposeDirectory: (directory: string) => Effect.Effect<void>
    /** Closes the instance and opens a new one, which determines its project again. */
    readonly reload: (instance: Instance) => Effect.Effect<Instance>
    /** Closes every instance and announces "global.disposed". */
    readonly disposeAll: () => Effect.Effect<void>
  }
>()("@kestrune/InstanceStore") {
  static readonly layer = Layer.effect(InstanceStore, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: InstanceStore,
    layer: InstanceStore.layer,
    dependencies: [InstanceBootstrap.node, FSUtil.node]
  })
}

function* make() {
  const { locate, run, stop } = yield* InstanceBootstrap
  const fs = yield* FSUtil
  // Runs without the context of the request, because the instance outlives it.
  const fork = Effect.runForkWith(yield* Effect.context<never>())
  const entries = new Map<string, Entry>()
  const closing = new Set<Entry>()

  const openInstance = Effect.fnUntraced(function* (directory: string, scope: Scope.Closeable) {
    const closingEntries = [...closing].filter((entry) => entry.directory === directory)
    // Waits for the closing instance, which may still write to the same conversations. It may hang, so not forever.
    yield* Effect.timeoutOption(
      Effect.forEach(closingEntries, ({ closed }) => closed.await, { discard: true }),
      "10 seconds"
    )
    const instance = { directory, scope, ...(yield* locate(directory)) }
    yield* Effect.provideService(run(), InstanceRef, instance)
    return instance
  })

  const openEntry = (directory: string): Entry => {
    const scope = Scope.makeUnsafe()
    const start = fork(Effect.onError(openInstance(directory, scope), () => Scope.close(scope, Exit.void)))
    const entry: Entry = { directory, scope, start, isClosing: false, closed: Latch.makeUnsafe() }
    entries.set(directory, entry)
    start.addObserver((exit) => Exit.isFailure(exit) && forget(entry))
    return entry
  }

  const forget = (entry: Entry) => {
    if (entries.get(entry.directory) === entry) entries.delete(entry.directory)
  }

  const resolveDirectory = (directory: string) => Effect.orElseSucceed(fs.realPath(directory), () => resolve(directory))

  const load = Effect.fn("InstanceStore.load")(function* (input: { readonly directory: string }) {
    const directory = yield* resolveDirectory(input.directory)
    while (true) {
      const known = entries.get(directory)
      const entry = known === undefined || known.isClosing ? openEntry(directory) : known
      const exit = yield* Fiber.await(entry.start)
      if (!entry.isClosing) return yield* exit
    }
  })

  const close = (entry: Entry) =>
    Effect.gen(function* () {
      if (entry.isClosing) return yield* entry.closed.await
      entry.isClosing = true
      closing.add(entry)
      yield* Fiber.interrupt(entry.start)
      const started = yield* Fiber.await(entry.start)
      if (Exit.isSuccess(started)) {
        yield* Effect.ignoreCause(Effect.provideService(stop(), InstanceRef, started.value), { log: "Error" })
      }
      yield* Effect.ignoreCause(Scope.close(entry.scope, Exit.void), { log: "Error" })
      forget(entry)
      closing.delete(entry)
      entry.closed.openUnsafe()
      announce(entry.directory, Event.InstanceDisposed.type, { directory: entry.directory })
    }).pipe(Effect.uninterruptible)

  const dispose = (instance: Instance) =>
    Effect.suspend(() => {
      const entry = entries.get(instance.directory)
      return entry?.scope === instance.scope ? close(entry) : Effect.void
    })

  const closeAll = Effect.suspend(() =>
    Effect.forEach(new Set([...entries.values(), ...closing]), close, { concurrency: "unbounded", discard: true })
  )
  yield* Effect.addFinalizer(() => closeAll)

  return InstanceStore.of({
    load,
    provide: (input, operation) =>
      Effect.flatMap(load(input), (instance) => Effect.provideService(operation, InstanceRef, instance)),
    dispose,
    disposeDirectory: Effect.fnUntraced(function* (directory) {
      const entry = entries.get(yield* resolveDirectory(directory))
      if (entry !== undefined) yield* close(entry)
    }),
    reload: (instance) => Effect.andThen(dispose(instance), load(instance)),
    disposeAll: () =>
      Effect.andThen(
        closeAll,
        Effect.sync(() => announce("global", Event.GlobalDisposed.type, {}))
      )
  })
}

interface Entry {
  readonly directory: string
  readonly scope: Scope.Closeable
  readonly start: Fiber.Fiber<Instance>
  /** If set, new callers get the next instance of the directory. */
  isClosing: boolean
  readonly closed: Latch.Latch
}

const announce = (directory: string, type: string, properties: unknown) =>
  GlobalBus.emit({ directory, payload: { id: generateID("event"), type, properties } })
