/*
 * Runs the integration service on the catalogue's test layer and checks what it stores, lists and
 * releases. The sign-in tests declare a method, begin an attempt and then complete it, cancel it
 * or let it expire, and read the outcome from the attempt's status and the stored credentials.
 * Counters and a callback that is held open show how often plugin code runs and whether its
 * resources are freed. Only the refresh test uses the real clock.
 */
import { assert, it } from "@effect/vitest"
import { Cause, Deferred, Effect, Fiber } from "effect"
import { TestClock } from "effect/testing"
import type { CredentialValue } from "#common/records/v2/provider.ts"
import type { Authorization, OAuthImplementation } from "#server/config/v2/plugin/provider-host.ts"
import { Credential } from "#server/provider/v2/credential.ts"
import { Integration } from "#server/provider/v2/integration.ts"
import { Database } from "#server/runtime/database/database.ts"
import { catalogLayer, eventTypes } from "#test/catalog.ts"

const integrationID = "lab"
const token = (access: string, fields: object = {}) => ({ type: "oauth" as const, methodID: "web", access, ...fields })

/** Declares a sign-in method with the given authorization. */
const declare = (authorization: Partial<Authorization>, more: Partial<OAuthImplementation> = {}) =>
  Integration.use(({ transform }) =>
    transform((draft) =>
      draft.method.update({
        integrationID,
        method: { type: "oauth", id: "web", label: "Sign in" },
        // The cast allows a declaration without a callback, as in the refresh test, which doesn't
        // start a sign-in.
        authorize: () =>
          Effect.succeed({
            url: "http://lab.test",
            instructions: "Go",
            mode: "code",
            ...authorization
          } as Authorization),
        ...more
      })
    )
  )
/**
 * An effect rather than an attempt: each yield starts a new one.
 */
const begin = Integration.use(({ connection }) => connection.oauth({ integrationID, methodID: "web", inputs: {} }))
const stored = Credential.use((credentials) => Effect.map(credentials.all(), (all) => all.map(({ value }) => value)))

it.effect("keeps one credential per integration, and lists sign-in methods and existing connections", () =>
  Effect.gen(function* () {
    const { connection, get, list, transform } = yield* Integration
    const { db } = yield* Database
    const old = { integration_id: integrationID, value: JSON.stringify({ type: "key", key: "k" }) }
    for (const [label, time_created] of [
      ["first", 1],
      ["second", 2]
    ] as const) {
      // Written straight to the table, because creating them through the service would replace the
      // first with the second.
      yield* db`INSERT INTO credential ${db.insert({ id: label, label, time_created, ...old })}`
    }
    yield* transform((draft) => {
      draft.method.update({ integrationID, method: { type: "env", names: ["GONE"] } })
      // A second env method takes the place of the first, so GONE is missing from the expected
      // methods.
      draft.method.update({ integrationID, method: { type: "env", names: ["QUORVEL_EMPTY", "QUORVEL_SET"] } })
      draft.method.update({ integrationID, method: { type: "key", label: "Key" } })
      // The name is taken over but the changed ID isn't; the integration is still found under its
      // old one.
      draft.update(integrationID, (ref) => Object.assign(ref, { name: "Lab", id: "moved" }))
    })
    // An empty variable doesn't count as a connection, so only the second name appears among the
    // connections below.
    Object.assign(process.env, { QUORVEL_EMPTY: "", QUORVEL_SET: "k-9" })
    yield* Effect.addFinalizer(() => Effect.sync(() => delete process.env["QUORVEL_SET"]))

    const env = { type: "env", name: "QUORVEL_SET" } as const
    // Credentials come newest first here, unlike in the Credential service, and variables after
    // them.
    assert.deepStrictEqual(yield* get(integrationID), {
      id: integrationID,
      name: "Lab",
      methods: [
        { type: "env", names: ["QUORVEL_EMPTY", "QUORVEL_SET"] },
        { type: "key", label: "Key" }
      ],
      connections: [
        { type: "credential", id: "second", label: "second" },
        { type: "credential", id: "first", label: "first" },
        env
      ]
    })
    assert.deepStrictEqual(yield* connection.resolve(env), { type: "key", key: "k-9" })

    yield* connection.key({ integrationID, key: "k-1" })
    // A key can also be stored for an integration that was never declared, which is then listed
    // too.
    yield* connection.key({ integrationID: "undeclared", key: "k-2" })
    assert.deepStrictEqual(yield* stored, [
      { type: "key", key: "k-1" },
      { type: "key", key: "k-2" }
    ])
    assert.deepStrictEqual(
      (yield* list()).map(({ id, connections }) => [id, connections.length]),
      [
        [integrationID, 2],
        ["undeclared", 1]
      ]
    )
    const active = yield* connection.active(integrationID)
    if (active?.type !== "credential") return assert.fail("the credential comes first")
    yield* connection.rename(active.id, "家里")
    assert.strictEqual((yield* get(integrationID))?.connections[0]?.type, "credential")
    yield* connection.remove(active.id)
    assert.deepStrictEqual(yield* connection.active(integrationID), env)
    // Resolving a removed credential gives undefined, while removing it a second time fails.
    assert.isUndefined(yield* connection.resolve(active))
    assert.strictEqual((yield* Effect.flip(connection.remove(active.id)))._tag, "NotFoundError")
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

it.effect("exchanges a code only once, even if the client disconnects", () =>
  Effect.gen(function* () {
    const { attempt } = yield* Integration
    const heard = yield* eventTypes
    // Keeps the callback waiting, so that the exchange is still running when the second call and
    // the disconnect arrive.
    const answer = yield* Deferred.make<CredentialValue & { type: "oauth" }>()
    let calls = 0
    yield* declare({
      mode: "code",
      callback: () =>
        Effect.andThen(
          Effect.sync(() => calls++),
          Deferred.await(answer)
        )
    })
    const { attemptID } = yield* begin

    assert.strictEqual((yield* Effect.flip(attempt.complete({ attemptID })))._tag, "Integration.CodeRequired")
    // Starting the fiber at once lets it claim the attempt before the next call, which must find
    // the exchange under way.
    const client = yield* Effect.forkChild(attempt.complete({ attemptID, code: "c" }), { startImmediately: true })
    const cause = yield* Effect.flip(Effect.sandbox(attempt.complete({ attemptID, code: "c" })))
    assert.include(Cause.pretty(cause), `OAuth attempt already completing: ${attemptID}`)
    yield* Fiber.interrupt(client)
    // Plugins may omit the credential's type and method.
    yield* Deferred.succeed(answer, { access: "t-1" } as never)
    // The client was interrupted, so the test watches the status to see the exchange finish
    // without it.
    while ((yield* attempt.status(attemptID))?.status === "pending") yield* Effect.yieldNow

    assert.strictEqual((yield* attempt.status(attemptID))?.status, "complete")
    // Completing a finished attempt succeeds without another exchange, as the count of 1 shows.
    yield* attempt.complete({ attemptID, code: "c" })
    assert.strictEqual(calls, 1)
    // The expected token has the type and method that the answer lacked, so this also checks that
    // the service fills them in.
    assert.deepStrictEqual(yield* stored, [token("t-1")])
    assert.deepStrictEqual(heard.slice(-2), ["integration.connection.updated", "integration.updated"])
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

it.effect("fails the sign-in if its credential can't be stored", () =>
  Effect.gen(function* () {
    const { attempt } = yield* Integration
    const { db } = yield* Database
    yield* db`CREATE TRIGGER full BEFORE INSERT ON credential BEGIN SELECT RAISE(ABORT, 'the disk is full'); END`
    yield* declare({ mode: "code", callback: () => Effect.succeed(token("t-1")) })
    const { attemptID } = yield* begin
    const { message } = yield* Effect.flip(attempt.complete({ attemptID, code: "c" }))
    assert.include(message, "the disk is full")
    assert.deepInclude(yield* attempt.status(attemptID), { status: "failed", message })
    // The failure is remembered: a repeated call gives the same message.
    assert.strictEqual((yield* Effect.flip(attempt.complete({ attemptID, code: "c" }))).message, message)
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

it.effect("releases the resources of a sign-in that is cancelled, fails or expires", () =>
  Effect.gen(function* () {
    const { attempt, connection } = yield* Integration
    let open = 0
    const hold = Effect.acquireRelease(
      Effect.sync(() => open++),
      () => Effect.sync(() => open--)
    )
    // The callback never ends, so the attempt stays pending until it is cancelled or expires.
    const waiting: Authorization = { url: "", instructions: "", mode: "auto", callback: () => Effect.never }
    yield* declare(
      {},
      {
        // The resource is acquired before either outcome, so a refused sign-in has something to
        // release too.
        authorize: ({ answer }) =>
          Effect.andThen(hold, answer === "no" ? Effect.fail("refused") : Effect.succeed(waiting))
      }
    )

    const refused = connection.oauth({ integrationID, methodID: "web", inputs: { answer: "no" } })
    assert.strictEqual(yield* Effect.flip(refused), "refused")
    assert.strictEqual(open, 0)
    const { attemptID } = yield* begin
    yield* attempt.cancel(attemptID)
    assert.strictEqual(open, 0)
    assert.isUndefined(yield* attempt.status(attemptID))

    const late = yield* begin
    assert.strictEqual(open, 1)
    // Moves the test clock exactly to the expiry, which must be enough to release the resource.
    yield* TestClock.adjust(late.time.expires - late.time.created)
    assert.strictEqual(open, 0)
    assert.strictEqual((yield* attempt.status(late.attemptID))?.status, "expired")
    // An expired attempt still reports its status at first; an hour later it is forgotten.
    yield* TestClock.adjust("1 hour")
    assert.isUndefined(yield* attempt.status(late.attemptID))
    assert.deepStrictEqual(yield* stored, [])
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)

// Uses the real clock because the expiry times here come from Date.now, which the test clock
// doesn't change.
it.live("refreshes an expiring token once for concurrent callers", () =>
  Effect.gen(function* () {
    const { connection } = yield* Integration
    const credentials = yield* Credential
    let calls = 0
    yield* declare(
      {},
      {
        refresh: ({ refresh }) =>
          Effect.sync(() => {
            calls++
            return token(`from ${refresh}`, { refresh: "r-2", expires: Date.now() + 3_600_000 })
          })
      }
    )
    // The token is still valid for about a second, so this covers a refresh ahead of the expiry.
    const { id } = yield* credentials.create({
      integrationID,
      value: token("old", { refresh: "r-1", expires: Date.now() + 1000 })
    })
    const resolve = connection.resolve({ type: "credential", id, label: "" })
    // Three separate refreshes would raise the count to 3; one shared refresh gives each caller
    // the same token.
    const found = yield* Effect.all([resolve, resolve, resolve], { concurrency: "unbounded" })
    assert.deepStrictEqual(
      found.map((value) => value?.type === "oauth" && value.access),
      ["from r-1", "from r-1", "from r-1"]
    )
    assert.strictEqual(calls, 1)
    // The refreshed token must also replace the old one in the database, along with its new
    // refresh token r-2.
    assert.deepInclude(yield* stored, found[0]!)
  }).pipe(Effect.scoped, Effect.provide(catalogLayer))
)
