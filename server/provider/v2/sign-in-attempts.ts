// The sign-ins that users have started. They expire if the user doesn't finish them.

import { Cause, Clock, Effect, Exit, Fiber, Schema, Scope } from "effect"
import { generateID } from "#common/identifier.ts"
import type { IntegrationAttempt, IntegrationAttemptStatus, OAuthCredential } from "#common/records/v2/provider.ts"
import type { Authorization } from "#server/config/v2/plugin/provider-host.ts"
import { decodeOAuth } from "#server/provider/v2/credential.ts"
import { errorMessage } from "#server/runtime/error/text.ts"

/** How long the user has to sign in, and how long the result can be queried afterwards. */
const lifetimeMs = 15 * 60_000
/**
 * Counted from the end of `lifetimeMs`, not from the moment of success: an attempt completed after
 * 2 minutes can be queried for another 28.
 */
const retentionMs = 15 * 60_000

/**
 * Raised before the attempt changes its stage, so the client can call `complete` again with a
 * code.
 */
export class CodeRequired extends Schema.TaggedError<CodeRequired>()("Integration.CodeRequired", {
  attemptID: Schema.String
}) {
  override get message() {
    return "Authorization code is required"
  }
}

/** The sign-in has failed or expired. */
export class AttemptFailed extends Schema.TaggedError<AttemptFailed>()("Integration.AttemptFailed", {
  attemptID: Schema.String,
  message: Schema.String
}) {}

interface SignIn {
  readonly methodID: string
  /**
   * Whatever this acquires lives in the attempt's scope, and stays open until the attempt is
   * finished or abandoned.
   */
  readonly authorize: Effect.Effect<Authorization, unknown, Scope.Scope>
  /** Stores the credential. */
  readonly store: (value: OAuthCredential) => Effect.Effect<void>
}

interface Attempt extends SignIn {
  readonly id: string
  /**
   * A child of the service's scope. It also holds the fiber of the callback, so closing it
   * interrupts an exchange that is still running.
   */
  readonly scope: Scope.Closeable
  readonly authorization: Authorization
  status: IntegrationAttemptStatus
  /**
   * What a pending attempt waits for. Once the credential is being stored, the attempt can't be cancelled or expire.
   */
  stage: "code" | "credential" | "storage"
}

/**
 * `begin` registers an attempt, `exchange` runs its callback, and `settle` records the outcome.
 * The fibers belong to the scope in which this effect is run, not to the request that started
 * them.
 */
export const makeAttempts = Effect.gen(function* () {
  const serviceScope = yield* Scope.Scope
  const attempts = new Map<string, Attempt>()

  // The status must change before the scope closes. Closing interrupts the callback, which wakes
  // `settle`, and that would record a failure if the attempt were still pending.
  const finish = (attempt: Attempt, status: IntegrationAttemptStatus) => {
    attempt.status = status
    return Scope.close(attempt.scope, Exit.void)
  }

  // Used for both expiry and cancelling. The check is suspended so that it sees the state at the
  // time of running, not of the call.
  const abandon = (attempt: Attempt) =>
    Effect.suspend(() =>
      attempt.status.status === "pending" && attempt.stage !== "storage"
        ? finish(attempt, { status: "expired", time: attempt.status.time })
        : Effect.void
    )

  /** An attempt is complete only after its credential has been stored. */
  const settle = Effect.fnUntraced(function* (attempt: Attempt, answer: Exit.Exit<OAuthCredential, unknown>) {
    const { id, methodID, store } = attempt
    const { status, time } = attempt.status
    if (status !== "pending") return
    // Nothing is yielded between the check above and this line, so `abandon` can't come in
    // between. From here on it does nothing.
    attempt.stage = "storage"
    // `type` and `methodID` come after the spread and override what the callback returned.
    // `Effect.exit` turns a failed callback, a malformed credential or a storage error into one
    // value, so every outcome reaches a final status.
    const outcome = yield* answer.pipe(
      Effect.flatMap((value) => decodeOAuth({ ...value, type: "oauth", methodID })),
      Effect.flatMap(store),
      Effect.exit
    )
    if (Exit.isSuccess(outcome)) return yield* finish(attempt, { status: "complete", time })
    const message = errorMessage(Cause.squash(outcome.cause))
    yield* Effect.logWarning("sign-in failed", { attemptID: id, error: message })
    yield* finish(attempt, { status: "failed", message, time })
  }, Effect.uninterruptible)

  /** Continues if the client disconnects, because a code can be used only once. */
  const exchange = Effect.fnUntraced(function* (
    attempt: Attempt,
    callback: Effect.Effect<OAuthCredential, unknown, Scope.Scope>
  ) {
    // The callback runs in the attempt's scope, so that abandoning the attempt stops it. The fiber
    // that settles runs in the service's scope, because `finish` closes the attempt's one and
    // would otherwise be closing the scope it runs in.
    const callbackFiber = yield* Effect.forkIn(Scope.provide(callback, attempt.scope), attempt.scope)
    return yield* Effect.forkIn(
      Effect.flatMap(Fiber.await(callbackFiber), (answer) => settle(attempt, answer)),
      serviceScope
    )
  })

  const begin = Effect.fnUntraced(function* (signIn: SignIn) {
    const scope = yield* Scope.fork(serviceScope)
    // No attempt exists yet that could close the scope later, so a failed authorization has to do
    // it here.
    const authorization = yield* Scope.provide(signIn.authorize, scope).pipe(
      Effect.onError((cause) => Scope.close(scope, Exit.failCause(cause)))
    )
    const { url, instructions, mode } = authorization
    const id = generateID("attempt")
    const created = yield* Clock.currentTimeMillis
    const time = { created, expires: created + lifetimeMs }
    const stage = mode === "auto" ? "credential" : "code"
    const attempt: Attempt = { ...signIn, id, scope, authorization, status: { status: "pending", time }, stage }
    attempts.set(id, attempt)
    // Forked into the service's scope, since the timer must outlast both the request and the
    // attempt's own scope.
    yield* Effect.forkIn(forgetLater(attempt), serviceScope)
    // Only starts the exchange. The client learns the result through `status`.
    if (authorization.mode === "auto") yield* exchange(attempt, Effect.suspend(authorization.callback))
    return { attemptID: id, url, instructions, mode, time } satisfies IntegrationAttempt
  })

  const forgetLater = Effect.fnUntraced(function* (attempt: Attempt) {
    yield* Effect.sleep(lifetimeMs)
    yield* abandon(attempt)
    yield* Effect.sleep(retentionMs)
    attempts.delete(attempt.id)
  })

  /** Can be called again after the attempt is complete. */
  const complete = Effect.fnUntraced(function* (attemptID: string, code: string | undefined) {
    const attempt = attempts.get(attemptID)
    // Also reached for attempts that were cancelled or whose retention is over.
    if (attempt === undefined) return yield* Effect.die(new Error(`OAuth attempt not found: ${attemptID}`))
    const { authorization } = attempt
    if (attempt.status.status === "pending") {
      if (authorization.mode === "code" && code === undefined) return yield* new CodeRequired({ attemptID })
      // A pending automatic attempt completes by itself, and a code that is already being
      // exchanged must not be sent twice.
      if (authorization.mode === "auto" || code === undefined || attempt.stage !== "code") {
        return yield* Effect.die(new Error(`OAuth attempt already completing: ${attemptID}`))
      }
      // Set before anything is yielded, so a second call at the same time ends in the check above.
      attempt.stage = "credential"
      const callback = Effect.suspend(() => authorization.callback(code))
      // `settle` puts a failure into the status and doesn't raise it, so joining succeeds and the
      // status has to be read again below.
      yield* Fiber.join(yield* exchange(attempt, callback))
    }
    const { status } = attempt
    if (status.status === "complete") return
    const message = status.status === "failed" ? status.message : "The sign-in was not finished in time"
    return yield* new AttemptFailed({ attemptID, message })
  })

  return {
    begin,
    complete,
    status: (attemptID: string) => Effect.sync(() => attempts.get(attemptID)?.status),
    cancel: (attemptID: string) =>
      Effect.suspend(() => {
        // Removed even while the credential is being stored. Storing then goes on, but the result
        // can no longer be queried.
        const attempt = attempts.get(attemptID)
        attempts.delete(attemptID)
        return attempt === undefined ? Effect.void : abandon(attempt)
      })
  }
})
