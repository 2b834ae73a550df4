// Runs a route inside the instance of the folder that its request speaks of.

import { Context, Effect, Layer, Scope } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApiMiddleware } from "effect/http-api"
import { Config } from "#server/config/config.ts"
import { BadRequest, badRequest } from "#server/http/error.ts"
import { WorkspaceRouteContext } from "#server/http/workspace/routing.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { currentInstance, type Instance, InstanceRef, WorkspaceRef } from "#server/runtime/instance/instance.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"

/** A folder found a moment ago is not looked up on the disk again, which costs more than most answers. */
const trustedForMs = 1000

/** Marks a route that also runs without an instance, when its folder is gone. */
export const FolderMayBeGone = Context.Reference("@kestrune/http/FolderMayBeGone", { defaultValue: () => false })

/** Tells how many settings of the folder had no effect on the answer, for callers without a window. */
const heldHeader = "x-kestrune-held-settings"

export class InstanceContextMiddleware extends HttpApiMiddleware.Service<
  InstanceContextMiddleware,
  { requires: WorkspaceRouteContext }
>()("@kestrune/http/InstanceContext", { error: badRequest }) {
  static readonly layer = Layer.effect(
    InstanceContextMiddleware,
    Effect.gen(function* () {
      const store = yield* InstanceStore
      const config = yield* Config
      /** By the names under which they were asked for. */
      const opened = new Map<string, { readonly instance: Instance; readonly foundAt: number }>()

      const load = Effect.fnUntraced(function* (directory: string) {
        const instance = yield* store.load({ directory })
        const isNew = opened.get(directory)?.instance !== instance
        opened.set(directory, { instance, foundAt: performance.now() })
        const forget = Effect.sync(() => opened.get(directory)?.instance === instance && opened.delete(directory))
        if (isNew) yield* Scope.addFinalizer(instance.scope, forget)
        return instance
      })

      const find = Effect.fnUntraced(function* ({ directory, session }: WorkspaceRouteContext["Service"]) {
        const known = opened.get(directory)
        const isOpen = known !== undefined && known.instance.scope.state._tag !== "Closed"
        if (isOpen && performance.now() - known.foundAt < trustedForMs) return known.instance
        if (yield* Effect.promise(() => isDirectory(directory))) return yield* load(directory)

        // The folder was moved, or its drive pulled. What still runs there can be answered and stopped.
        if (isOpen) return known.instance
        if (session === undefined) return undefined
        // Its conversations can be renamed and deleted. An instance that has seen none of its settings must not stay.
        return yield* Effect.tap(store.load({ directory }), (instance) => disposeLater(store, instance))
      })

      return Effect.fnUntraced(function* (route, { endpoint }) {
        const place = yield* WorkspaceRouteContext
        const instance = yield* find(place)
        const mayBeGone = Context.get(endpoint.annotations, FolderMayBeGone)
        if (instance === undefined && !mayBeGone) return yield* noSuchFolder(place.directory)
        const references = Context.add(Context.make(InstanceRef, instance), WorkspaceRef, place.workspaceID)
        const answer = yield* Effect.provideContext(route, references)
        if (instance === undefined) return answer
        const held = yield* Effect.provideContext(
          Effect.catchCause(config.heldBack(), () => Effect.succeed(0)),
          references
        )
        return held === 0 ? answer : HttpServerResponse.setHeader(answer, heldHeader, String(held))
      })
    })
  )
}

/** Closes the instance once the answer is on its way; the next request opens a new one. */
export const markInstanceForDisposal = Effect.gen(function* () {
  yield* disposeLater(yield* InstanceStore, yield* currentInstance)
})

/** Likewise, and opens the next one at once, which finds its project anew. */
export const markInstanceForReload = Effect.gen(function* () {
  const reload = (yield* InstanceStore).reload(yield* currentInstance)
  yield* afterAnswer(Effect.ignoreCause(reload, { log: "Warn" }))
})

/** For routes that begin work: it would make the folder anew, beside the one that was moved. */
export const requireFolder = Effect.gen(function* () {
  const { directory } = yield* currentInstance
  if (!(yield* Effect.promise(() => isDirectory(directory)))) yield* noSuchFolder(directory)
})

const disposeLater = (store: InstanceStore["Service"], instance: Instance) => afterAnswer(store.dispose(instance))

const afterAnswer = (work: Effect.Effect<void>) =>
  Effect.addFinalizer(() => Effect.forkDetach(work, { startImmediately: true }))

export const noSuchFolder = (directory: string) =>
  Effect.fail(new BadRequest({ message: `No such folder: ${directory}` }))
