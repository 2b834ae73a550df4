import { assert, describe, it } from "@effect/vitest"
import { Effect, Exit, Fiber, Layer, Scope } from "effect"
import type { PermissionRuleset } from "#common/records/permission.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { Permission } from "#server/session/permission.ts"
import { noteChangedFiles } from "#server/tool/changed-program.ts"
import { projectIn } from "#test/instance.ts"

const services = Permission.layer.pipe(
  Layer.provideMerge(EventV2Bridge.layer),
  Layer.provide(EventV2.layer),
  Layer.provide(Database.at(":memory:"))
)

const inFolder = <A, E>(
  work: (heard: PublishedEvent<any>[], close: Effect.Effect<void>) => Effect.Effect<A, E, Permission>
) =>
  Effect.gen(function* () {
    const heard: PublishedEvent<any>[] = []
    yield* (yield* EventV2Bridge).listen((event) => Effect.sync(() => heard.push(event)))
    const scope = yield* Scope.make()
    const instance = { directory: "/d", worktree: "/d", project: projectIn("/d"), scope }
    return yield* Effect.provideService(work(heard, Scope.close(scope, Exit.void)), InstanceRef, instance)
  }).pipe(Effect.provide(services))

const edits: PermissionRuleset = [
  { permission: "*", pattern: "*", action: "allow" },
  { permission: "edit", pattern: "*", action: "ask" },
  { permission: "edit", pattern: "secret/*", action: "deny" }
]

const edit = (sessionID: string, ...patterns: readonly string[]) => ({
  sessionID,
  permission: "edit",
  patterns,
  always: ["*"],
  metadata: {},
  ruleset: edits
})

/** Starts permission requests one after the other, and returns once all of them wait for the user. */
const waitingAsks = Effect.fnUntraced(function* (...inputs: readonly Parameters<Permission["Service"]["ask"]>[0][]) {
  const permission = yield* Permission
  const fibers = yield* Effect.forEach(inputs, (input) => Effect.forkChild(permission.ask(input)))
  while ((yield* permission.list()).length < inputs.length) yield* Effect.yieldNow
  return { fibers, ids: (yield* permission.list()).map(({ id }) => id) }
})

const endOf = (fiber: Fiber.Fiber<void, { readonly _tag: string }>) =>
  Effect.match(Fiber.join(fiber), { onSuccess: () => "passed", onFailure: ({ _tag }) => _tag })

describe("a tool call", () => {
  it.effect("is allowed or denied without a question if the rules decide it", () =>
    inFolder((heard) =>
      Effect.gen(function* () {
        const { ask } = yield* Permission
        yield* ask({ ...edit("s", "a.txt"), permission: "read" })
        yield* ask(edit("s"))
        const denied = yield* Effect.flip(ask(edit("s", "a.txt", "secret/k.txt")))
        assert.deepInclude(denied, { _tag: "PermissionDeniedError", ruleset: edits })
        assert.lengthOf(heard, 0)
      })
    )
  )

  it.effect('is allowed together with all others that the user\'s "always" covers, but not with denied ones', () =>
    inFolder((heard) =>
      Effect.gen(function* () {
        const { ask, reply } = yield* Permission
        const { fibers, ids } = yield* waitingAsks(edit("s", "a.txt"), edit("s", "b.txt"), edit("other", "c.txt"))
        yield* reply({ requestID: ids[0]!, reply: "always" })
        assert.deepStrictEqual(yield* Effect.forEach(fibers.slice(0, 2), endOf), ["passed", "passed"])
        assert.deepStrictEqual(
          (yield* (yield* Permission).list()).map(({ id }) => id),
          [ids[2]!]
        )

        yield* ask(edit("another", "d.txt"))
        assert.strictEqual((yield* Effect.flip(ask(edit("s", "secret/k.txt"))))._tag, "PermissionDeniedError")
        const replies = heard.filter(({ type }) => type === "permission.replied").map(({ data }) => data)
        assert.deepStrictEqual(
          replies.map(({ requestID, reply }) => [requestID, reply]),
          [
            [ids[0], "always"],
            [ids[1], "always"]
          ]
        )
      })
    )
  )

  it.effect("waits if it can be allowed only by its file name, although all other edits are allowed", () =>
    inFolder(() =>
      Effect.gen(function* () {
        const { reply, list } = yield* Permission
        const named = { ...edit("s", "b.txt"), always: ["b.txt"] }
        const { ids } = yield* waitingAsks(edit("s", "a.txt"), named)
        yield* reply({ requestID: ids[0]!, reply: "always" })
        const { fibers } = yield* waitingAsks(named, { ...named, sessionID: "other" })
        assert.lengthOf(yield* list(), 3)
        yield* reply({ requestID: ids[1]!, reply: "always" })
        assert.strictEqual(yield* endOf(fibers[0]!), "passed")
      })
    )
  )

  it.effect("of a command asks again if the agent has changed a program since, and names it", () =>
    inFolder(() =>
      Effect.gen(function* () {
        const { ask, reply, list } = yield* Permission
        const python = { ...edit("s", "python3 a.py"), permission: "bash", always: ["python3 a.py"] }
        const run = (action: "allow" | "ask") => ({ ...python, ruleset: [{ permission: "*", pattern: "*", action }] })
        const { ids } = yield* waitingAsks(run("ask"))
        yield* reply({ requestID: ids[0]!, reply: "always" })
        yield* ask(run("ask"))
        noteChangedFiles("/d", ["/d/a.py"])
        const { fibers } = yield* waitingAsks(run("ask"))
        const [request] = yield* list()
        assert.deepStrictEqual(request?.metadata, { changedFiles: ["a.py"] })
        // The user's own rules hold.
        yield* ask(run("allow"))
        yield* reply({ requestID: request!.id, reply: "always" })
        assert.strictEqual(yield* endOf(fibers[0]!), "passed")
        yield* ask(run("ask"))
      })
    )
  )

  it.effect("of a command asks again if its script was changed before the user has answered", () =>
    inFolder(() =>
      Effect.gen(function* () {
        const { reply, list } = yield* Permission
        const python = { ...edit("s", "python3 a.py"), permission: "bash", always: [], ruleset: [] }
        const { fibers, ids } = yield* waitingAsks(python)
        noteChangedFiles("/d", ["/d/b.py", "/d/a.py"])
        yield* reply({ requestID: ids[0]!, reply: "once" })
        while ((yield* list()).length === 0)
          yield* Effect.promise(() => new Promise((resolve) => setImmediate(resolve)))
        const [request] = yield* list()
        assert.deepStrictEqual(request?.metadata, { changedFiles: ["a.py"] })
        yield* reply({ requestID: request!.id, reply: "once" })
        assert.strictEqual(yield* endOf(fibers[0]!), "passed")
      })
    )
  )

  it.effect("is refused together with all waiting ones of its session", () =>
    inFolder(() =>
      Effect.gen(function* () {
        const { reply, list } = yield* Permission
        const { fibers, ids } = yield* waitingAsks(edit("s", "a.txt"), edit("s", "b.txt"), edit("other", "c.txt"))
        yield* reply({ requestID: ids[1]!, reply: "reject", message: "use notes.txt" })
        const ends = yield* Effect.forEach(fibers.slice(0, 2), endOf)
        assert.deepStrictEqual(ends, ["PermissionRejectedError", "PermissionCorrectedError"])
        assert.lengthOf(yield* list(), 1)
        const again = yield* Effect.flip(reply({ requestID: ids[0]!, reply: "once" }))
        assert.strictEqual(again._tag, "Permission.NotFoundError")
      })
    )
  )

  it.effect("that is interrupted withdraws its question, and closing the folder refuses all others", () =>
    inFolder((heard, close) =>
      Effect.gen(function* () {
        const { list } = yield* Permission
        const { fibers, ids } = yield* waitingAsks(edit("s", "a.txt"), edit("s", "b.txt"))
        yield* Fiber.interrupt(fibers[0]!)
        assert.deepStrictEqual(
          (yield* list()).map(({ id }) => id),
          [ids[1]!]
        )
        yield* close
        assert.strictEqual(yield* endOf(fibers[1]!), "PermissionRejectedError")
        assert.isFalse(heard.some(({ type }) => type === "permission.replied"))
      })
    )
  )
})
