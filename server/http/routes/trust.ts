// Routes for the withheld settings of an open folder, and the user's agreement to them.

import { Effect } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { FolderTrust, TrustAnswer } from "#common/records/trust.ts"
import { Config, TrustChangedError } from "#server/config/config.ts"
import { errorWithStatus } from "#server/http/error.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { currentInstance, InstanceRef } from "#server/runtime/instance/instance.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"

/**
 * Shows what an open folder's settings still wait for, and takes the agreement to it. Both
 * endpoints answer with a FolderTrust read from Config. `get` only reads it, while `agree` works
 * in a fixed order: record the agreement, reload the instance, then read the trust again from the
 * reloaded one.
 */
const query = WorkspaceRoutingQuery

export const TrustGroup = HttpApiGroup.make("trust")
  .add(
    HttpApiEndpoint.get("get", "/trust", { query, success: FolderTrust }).annotateMerge(
      operation(
        "trust.get",
        "Get what waits for the user's agreement",
        "What the folder's settings would run, allow or send, and do not yet."
      )
    ),
    HttpApiEndpoint.post("agree", "/trust", {
      query,
      payload: TrustAnswer,
      success: FolderTrust,
      error: errorWithStatus(TrustChangedError, 409)
    }).annotateMerge(
      operation(
        "trust.agree",
        "Agree to the folder's settings",
        "Counts for the state that `fingerprint` names, and opens the folder anew."
      )
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "trust", description: "The trust in an open folder's settings." }))

export const TrustHandlers = HttpApiBuilder.group(api.add(TrustGroup), "trust", (handlers) =>
  handlers.handleAll({
    get: Effect.fn("TrustHttpApi.get")(() => Config.use((config) => config.trust())),
    agree: Effect.fn("TrustHttpApi.agree")(function* ({ payload: { fingerprint } }) {
      // A failure here ends the request before the reload; the endpoint declares TrustChangedError
      // with status 409. The handler is uninterruptible because a client that disconnects midway
      // could otherwise leave an agreement without the reload that follows it.
      yield* Config.use((config) => config.agree(fingerprint))
      const store = yield* InstanceStore
      const instance = yield* store.reload(yield* currentInstance)
      // The request still runs with the instance from before the reload. Without the new one as
      // InstanceRef, `trust()` would be read for the old instance.
      return yield* Effect.provideService(
        Config.use((config) => config.trust()),
        InstanceRef,
        instance
      )
    }, Effect.uninterruptible)
  })
)
