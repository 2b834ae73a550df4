// Middleware that runs a route in the instance of the request's folder.

import { Context, Effect, Layer, Scope } from "effect"
import { HttpServerResponse } from "effect/http"
import { HttpApiMiddleware } from "effect/http-api"
import { Config } from "#server/config/config.ts"
import { BadRequest, badRequest } from "#server/http/error.ts"
import { WorkspaceRouteContext } from "#server/http/workspace/routing.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { currentInstance, type Instance, InstanceRef, WorkspaceRef } from "#server/runtime/instance/instance.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"

/** The existence of a folder is checked at most once in this time, since the check takes longer than most responses. */
const folderCheckMs = 1000

/** Marks a route that also runs without an instance if its folder is missing. */
export const FolderMayBeGone = Context.Reference("@kestrune/http/FolderMayBeGone", { defaultValue: () => false })

/** The number of withheld settings of the folder, for clients without a window. */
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
      /** Open instances by the requested path. */
      const openInstances = new Map<string, { readonly instance: Instance; readonly foundAt: number }>()

      const loadInstance = Effect.fnUntraced(function* (directory: string) {
        const instance = yield* store.load({ directory })
        const isNew = openInstances.get(directory)?.instance !== instance
        openInstances.set(directory, { instance, foundAt: performance.now() })
        const forget = Effect.sync(
          () => openInstances.get(directory)?.instance === instance && openInstances.delete(directory)
        )
        if (isNew) yield* Scope.addFinalizer(instance.scope, forget)
        return instance
      })

      const findInstance = Effect.fnUntraced(function* ({ directory, session }: WorkspaceRouteContext["Service"]) {
        const openInstance = openInstances.get(directory)
        const isOpen = openInstance !== undefined && openInstance.instance.scope.state._tag !== "Closed"
        if (isOpen && performance.now() - openInstance.foundAt < folderCheckMs) return openInstance.instance
        if (yield* Effect.promise(() => isDirectory(directory))) return yield* loadInstance(directory)

        // The folder was moved or its drive removed. Running work can still be queried and stopped.
        if (isOpen) return openInstance.instance
        if (session === undefined) return undefined
        // Its conversations can still be renamed and deleted. The instance is closed afterwards, since it has loaded no
        // settings.
        return yield* Effect.tap(store.load({ directory }), (instance) => disposeLater(store, instance))
      })

      /** Routes of the first runtime refuse settings that only the second one can apply. */
      const findSuitedInstance = Effect.fnUntraced(function* (place: WorkspaceRouteContext["Service"], path: string) {
        const instance = yield* findInstance(place)
        if (instance === undefined || path.startsWith("/api/")) return instance
        const isSuited = yield* Effect.provideService(config.suitsFirstRuntime(), InstanceRef, instance)
        return isSuited ? instance : yield* store.reload(instance)
      })

      return Effect.fnUntraced(function* (route, { endpoint }) {
        const place = yield* WorkspaceRouteContext
        const instance = yield* findSuitedInstance(place, endpoint.path)
        const mayBeGone = Context.get(endpoint.annotations, FolderMayBeGone)
        if (instance === undefined && !mayBeGone) return yield* noSuchFolder(place.directory)
        const references = Context.add(Context.make(InstanceRef, instance), WorkspaceRef, place.workspaceID)
        const response = yield* Effect.provideContext(route, references)
        if (instance === undefined) return response
        const held = yield* Effect.provideContext(
          Effect.catchCause(config.withheldCount(), () => Effect.succeed(0)),
          references
        )
        return held === 0 ? response : HttpServerResponse.setHeader(response, heldHeader, String(held))
      })
    })
  )
}

/** Closes the instance after the response. The next request opens a new one. */
export const markInstanceForDisposal = Effect.gen(function* () {
  yield* disposeLater(yield* InstanceStore, yield* currentInstance)
})

/** Like `markInstanceForDisposal`, but opens the new instance at once, which also detects its project again. */
export const markInstanceForReload = Effect.gen(function* () {
  const reload = (yield* InstanceStore).reload(yield* currentInstance)
  yield* runAfterResponse(Effect.ignoreCause(reload, { log: "Warn" }))
})

/**
 * Fails if the folder is missing. For routes that start work, since that could create the folder again at its old
 * place.
 */
export const requireFolder = Effect.gen(function* () {
  const { directory } = yield* currentInstance
  if (!(yield* Effect.promise(() => isDirectory(directory)))) yield* noSuchFolder(directory)
})

const disposeLater = (store: InstanceStore["Service"], instance: Instance) => runAfterResponse(store.dispose(instance))

const runAfterResponse = (work: Effect.Effect<void>) =>
  Effect.addFinalizer(() => Effect.forkDetach(work, { startImmediately: true }))

export const noSuchFolder = (directory: string) =>
  Effect.fail(new BadRequest({ folder: directory, message: `No such folder: ${directory}` }))
