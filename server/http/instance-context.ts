// Finds the session and the folder that a request speaks of, and runs its route inside that folder's instance.

import { stat } from "node:fs/promises"
import { Context, Effect, Layer, Option, Schema } from "effect"
import { HttpRouter, HttpServerRequest } from "effect/http"
import { HttpApiMiddleware } from "effect/http-api"
import { type Session as SessionRecord } from "#common/session.ts"
import { Session } from "#server/history/session.ts"
import { BadRequest, badRequest, notFound } from "#server/http/error.ts"
import { InstanceStore } from "#server/runtime/instance-store.ts"
import { currentInstance, type Instance, InstanceRef } from "#server/runtime/instance.ts"

/** The query of every route that works in a folder. */
export const WorkspaceRoutingQuery = { directory: Schema.optionalKey(Schema.String) }

/** The session that a route names in its path. */
export class CurrentSession extends Context.Service<CurrentSession, SessionRecord>()("@kestrune/http/CurrentSession") {}

export class SessionContextMiddleware extends HttpApiMiddleware.Service<
  SessionContextMiddleware,
  { provides: CurrentSession }
>()("@kestrune/http/SessionContext", { error: notFound }) {
  static readonly layer = Layer.effect(
    SessionContextMiddleware,
    Effect.map(
      Session,
      (sessions) => (route) =>
        Effect.flatMap(HttpRouter.params, ({ sessionID = "" }) =>
          Effect.flatMap(sessions.get(sessionID), (session) => Effect.provideService(route, CurrentSession, session))
        )
    )
  )
}

export class InstanceContextMiddleware extends HttpApiMiddleware.Service<InstanceContextMiddleware>()(
  "@kestrune/http/InstanceContext",
  { error: badRequest }
) {
  static readonly layer = Layer.effect(
    InstanceContextMiddleware,
    Effect.map(InstanceStore, (store) => {
      const recent = new Map<string, { readonly instance: Instance }>()

      /** A folder found a moment ago is not looked up on the disk again, which costs more than most answers. */
      const open = Effect.fnUntraced(function* (directory: string) {
        const known = recent.get(directory)?.instance
        if (known !== undefined && known.scope.state._tag !== "Closed") return known
        if (!(yield* isDirectory(directory))) {
          return yield* Effect.fail(new BadRequest({ message: `No such folder: ${directory}` }))
        }
        const found = { instance: yield* Effect.orDie(store.load({ directory })) }
        recent.set(directory, found)
        setTimeout(() => recent.get(directory) === found && recent.delete(directory), 1000).unref()
        return found.instance
      })

      return (route) =>
        Effect.flatMap(Effect.flatMap(requestedDirectory, open), (instance) =>
          Effect.provideService(route, InstanceRef, instance)
        )
    })
  )
}

/** Closes the instance once the answer is on its way; the next request opens a new one. */
export const markInstanceForDisposal = Effect.gen(function* () {
  const store = yield* InstanceStore
  const instance = yield* currentInstance
  yield* Effect.addFinalizer(() => Effect.forkDetach(store.dispose(instance), { startImmediately: true }))
})

/** A session's work belongs to the folder that it was opened in, whatever else the request names. */
const requestedDirectory = Effect.gen(function* () {
  const session = yield* Effect.serviceOption(CurrentSession)
  if (Option.isSome(session)) return session.value.directory
  const { directory } = yield* HttpServerRequest.ParsedSearchParams
  const { headers } = yield* HttpServerRequest.HttpServerRequest
  return [directory].flat()[0] || decoded(headers["x-kestrune-directory"]) || process.cwd()
})

/** Headers hold no Chinese, so this one comes percent-encoded; a folder may also be called "100%". */
const decoded = (text: string | undefined) => {
  try {
    return text && decodeURIComponent(text)
  } catch {
    return text
  }
}

const isDirectory = (path: string) =>
  Effect.promise(() =>
    stat(path).then(
      (found) => found.isDirectory(),
      () => false
    )
  )
