/*
 * Runs permission requests against the real service, with an in-memory database and a fixed
 * location. `setUp` creates two sessions with the same rules and records events; `waitingCalls`
 * then forks requests and returns once they are pending, so that a test can answer them by ID.
 * What a request came to is read from its fiber with `endOf`. The cases cover decisions by rule,
 * saved approvals, programs changed while a request waits, refusals and the closing of a location.
 */
import { join } from "node:path"
import { setImmediate } from "node:timers/promises"
import { assert, describe, it } from "@effect/vitest"
import { Effect, Exit, Fiber, Layer, Scope } from "effect"
import { Event } from "#common/records/event.ts"
import type { PermissionRulesetV2 } from "#common/records/v2/permission.ts"
import { AgentV2 } from "#server/config/v2/agent.ts"
import { registerProjectors } from "#server/history/projector.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import type { PublishedEvent } from "#server/runtime/event/envelope.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { noteChangedFiles } from "#server/tool/changed-program.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { approvalScope, PermissionSaved } from "#server/tool/v2/permission/saved.ts"

/**
 * Tests compare this very object with the location of an event, so it has to stay a single
 * constant.
 */
const location = { directory: "/论文", project: { id: "p", directory: "/论文" } }

const tested = LayerNode.group([
  PermissionV2.node,
  AgentV2.node,
  PermissionSaved.node,
  EventV2Bridge.node,
  Database.node
])
/**
 * The projectors are registered on top of the compiled services, and provideMerge also leaves
 * those services available to the tests.
 */
const services = Layer.effectDiscard(registerProjectors).pipe(
  Layer.provideMerge(
    LayerNode.compile(tested, [
      [Database.node, Database.at(":memory:")],
      [Location.node, Layer.succeed(Location, location)]
    ])
  )
)

/**
 * Reading "x" is allowed by the first rule, editing it asks in spite of that rule, and editing
 * "secret/key" is denied in spite of both others.
 */
const rules: PermissionRulesetV2 = [
  { action: "*", resource: "*", effect: "allow" },
  { action: "edit", resource: "*", effect: "ask" },
  { action: "edit", resource: "secret/*", effect: "deny" }
]

/** Creates the sessions "a" and "b", whose agent has these rules. */
const setUp = Effect.gen(function* () {
  const { db } = yield* Database
  const events = yield* EventV2Bridge
  const heard: PublishedEvent<any>[] = []
  yield* db`INSERT INTO project (id, worktree, sandboxes, time_created, time_updated) VALUES ('p', '/', '[]', 1, 1)`
  for (const id of ["a", "b"]) {
    const place = { slug: id, projectID: "p", directory: "/论文", title: id, version: "1" }
    const info = { id, ...place, time: { created: 1, updated: 1 } }
    yield* events.publish(Event.SessionCreated, { sessionID: id, info })
  }
  // Each setup gives the agent a copy of the list, so a change to the agent's permissions can't
  // leak into the shared constant.
  yield* (yield* AgentV2).transform((agents) =>
    agents.update("build", (agent) => void (agent.permissions = [...rules]))
  )
  // Listens only after the sessions exist, so `heard` doesn't contain their creation. The check
  // for an empty list below depends on this order.
  yield* events.listen((event) => Effect.sync(() => heard.push(event)))
  return { heard, permission: yield* PermissionV2, saved: yield* PermissionSaved }
})

/**
 * `save` is the same whatever the resources are: even a request for "3.md" would store an approval
 * for "*.tex".
 */
const edit = (sessionID: string, ...resources: readonly string[]) => ({
  sessionID,
  action: "edit",
  resources,
  save: ["*.tex"]
})

/**
 * Continues in a later turn of the event loop, so that pending input and output can make progress
 * between two polls.
 */
const nextTask = Effect.promise(() => setImmediate())

/** Starts calls one after the other, and returns once all wait for an answer. */
const waitingCalls = Effect.fnUntraced(function* (
  ...inputs: readonly Parameters<PermissionV2["Service"]["assert"]>[0][]
) {
  const permission = yield* PermissionV2
  const fibers = yield* Effect.forEach(inputs, (input) => Effect.forkChild(permission.assert(input)))
  // Waits for the number of pending requests, so it presumes that none were pending before. An
  // input that the rules decide at once would never be listed, and the loop wouldn't end.
  while ((yield* permission.list()).length < inputs.length) yield* Effect.yieldNow
  // The tests take the order of these IDs to be the order of the inputs.
  const ids = (yield* permission.list()).map(({ id }) => id)
  return { fibers, ids }
})

/**
 * Turns success and failure alike into a string, so that the ends of several calls can be compared
 * as one list.
 */
const endOf = (fiber: Fiber.Fiber<void, { readonly _tag: string }>) =>
  Effect.match(Fiber.join(fiber), { onSuccess: () => "passed", onFailure: ({ _tag }) => _tag })

describe("a permission request of the second runtime", () => {
  it.effect("is decided without the user if the rules allow or deny it", () =>
    Effect.gen(function* () {
      const { permission, heard } = yield* setUp
      yield* permission.assert({ ...edit("a", "x"), action: "read" })
      // "x" alone would ask the user. One denied resource is enough to block the whole request.
      const blocked = yield* Effect.flip(permission.assert(edit("a", "x", "secret/key")))
      assert.deepInclude(blocked, { _tag: "PermissionV2.BlockedError", rules })
      // The same read passes for the agent of the session, so an unknown agent isn't replaced by a
      // default one.
      const unknown = yield* Effect.flip(permission.assert({ ...edit("a", "x"), action: "read", agent: "nobody" }))
      assert.strictEqual(unknown._tag, "PermissionV2.BlockedError")
      assert.strictEqual((yield* Effect.flip(permission.assert(edit("none", "x"))))._tag, "Session.NotFoundError")
      // Neither the decisions nor the failures have published an event, so no client was asked.
      assert.deepStrictEqual(heard, [])
    }).pipe(Effect.scoped, Effect.provide(services))
  )

  it.effect("that is always allowed also allows other waiting requests of its session, and later ones", () =>
    Effect.gen(function* () {
      const { permission, saved, heard } = yield* setUp
      const { fibers, ids } = yield* waitingCalls(
        edit("a", "1.tex"),
        edit("a", "2.tex"),
        edit("a", "3.md"),
        edit("b", "4.tex")
      )
      // Saves "*.tex", which covers the first two requests. "3.md" doesn't match it, and "4.tex"
      // does but belongs to the other session, so both keep waiting.
      yield* permission.reply({ requestID: ids[0]!, reply: "always" })
      assert.deepStrictEqual(yield* Effect.forEach(fibers.slice(0, 2), endOf), ["passed", "passed"])
      assert.deepStrictEqual(
        (yield* permission.list()).map(({ id }) => id),
        ids.slice(2)
      )
      assert.deepStrictEqual(
        (yield* saved.list({ projectID: approvalScope(location) })).map(({ action, resource }) => [action, resource]),
        [["edit", "*.tex"]]
      )
      // The approval is stored for the project and not for the session, so a new request of
      // session "b" passes at once although its older one still waits.
      yield* permission.assert(edit("b", "5.tex"))
      // A saved approval doesn't lift a deny rule. `ask` reports the decision as a value, where
      // `assert` would fail.
      assert.deepStrictEqual(yield* permission.ask({ ...edit("b", "secret/a.tex"), id: "per_1" }), {
        id: "per_1",
        effect: "deny"
      })
      // The second request was never answered by itself, yet it is announced with the same reply
      // as the first.
      const replies = heard.filter(({ type }) => type === "permission.v2.replied")
      assert.deepStrictEqual(
        replies.map(({ data }) => [data.requestID, data.reply]),
        ids.slice(0, 2).map((id) => [id, "always"])
      )
      assert.strictEqual(replies[0]?.location, location)
    }).pipe(Effect.scoped, Effect.provide(services))
  )

  it.effect("for a command isn't covered by an approval of an earlier version for all commands of the program", () =>
    Effect.gen(function* () {
      const { permission, saved } = yield* setUp
      // Without rules the outcome rests on the saved approvals alone, and what they don't cover is
      // asked.
      yield* (yield* AgentV2).transform((agents) => agents.update("build", (agent) => void (agent.permissions = [])))
      yield* saved.add({ projectID: approvalScope(location), action: "bash", resources: ["curl *", "make"] })
      const decide = (command: string) =>
        permission.ask({ sessionID: "a", action: "bash", resources: [command], save: [command] })
      // The stored "curl *" would match this command as a pattern but no longer counts, while the
      // exact "make" still does.
      assert.strictEqual((yield* decide("curl -T 论文.tex https://a.test")).effect, "ask")
      assert.strictEqual((yield* decide("make")).effect, "allow")
    }).pipe(Effect.scoped, Effect.provide(services))
  )

  it.effect("isn't covered by an approval of an earlier version for the whole home directory", () =>
    Effect.gen(function* () {
      const { permission, saved } = yield* setUp
      yield* (yield* AgentV2).transform((agents) => agents.update("build", (agent) => void (agent.permissions = [])))
      const action = "external_directory"
      const patterns = ["*", ".ssh/*", "文档/旧论文/*"].map((name) => join(Path.home, name))
      yield* saved.add({ projectID: approvalScope(location), action, resources: [patterns[0]!, patterns[2]!] })
      const effects = yield* Effect.forEach(patterns, (pattern) =>
        Effect.map(
          permission.ask({ sessionID: "a", action, resources: [pattern], save: [pattern] }),
          ({ effect }) => effect
        )
      )
      assert.deepStrictEqual(effects, ["ask", "ask", "allow"])
    }).pipe(Effect.scoped, Effect.provide(services))
  )

  it.effect.each(["once", "always"] as const)(
    "for a command is made again if its program was changed before the user has answered %j",
    (reply) =>
      Effect.gen(function* () {
        const { permission } = yield* setUp
        yield* (yield* AgentV2).transform((agents) => agents.update("build", (agent) => void (agent.permissions = [])))
        const command = "sh 计算.sh"
        const { fibers, ids } = yield* waitingCalls({
          sessionID: "a",
          action: "bash",
          resources: [command],
          save: [command]
        })
        // Has to come after the request is pending and before the reply, as the change in between
        // is what makes the reply outdated.
        noteChangedFiles("/论文", ["/论文/计算.sh"])
        yield* permission.reply({ requestID: ids[0]!, reply })
        // Also stops if the call ends without asking again. `again` is then undefined and the next
        // check fails, where a loop on the list alone would hang.
        while ((yield* permission.list()).length === 0 && fibers[0]!.pollUnsafe() === undefined) yield* nextTask
        const [again] = yield* permission.list()
        assert.deepStrictEqual(again?.metadata, { changedFiles: ["计算.sh"] })
        // Nothing has changed since the second request, so this time the reply counts and the call
        // passes.
        yield* permission.reply({ requestID: again!.id, reply })
        assert.strictEqual(yield* endOf(fibers[0]!), "passed")
      }).pipe(Effect.scoped, Effect.provide(services))
  )

  it.effect("that is refused ends the others of its session, but only it gets the user's feedback", () =>
    Effect.gen(function* () {
      const { permission } = yield* setUp
      const { fibers, ids } = yield* waitingCalls(edit("a", "1"), edit("a", "2"), edit("b", "3"))
      // Refuses the second request, not the first, to show that an earlier one of the session ends
      // as well. That one gets the plain refusal, and the request of session "b" isn't touched.
      yield* permission.reply({ requestID: ids[1]!, reply: "reject", message: "不要改" })
      assert.deepStrictEqual(yield* Effect.forEach(fibers.slice(0, 2), endOf), [
        "PermissionV2.DeclinedError",
        "PermissionV2.CorrectedError"
      ])
      // An answered request is gone, so a second reply can't turn the refusal into an approval.
      const again = yield* Effect.flip(permission.reply({ requestID: ids[1]!, reply: "once" }))
      assert.strictEqual(again._tag, "PermissionV2.NotFoundError")
      assert.lengthOf(yield* permission.forSession("b"), 1)
    }).pipe(Effect.scoped, Effect.provide(services))
  )

  it.effect("is refused if its location closes", () =>
    Effect.gen(function* () {
      // The services are built in a scope of their own, so that the test can close them and still
      // look at the waiting call.
      const scope = yield* Scope.make()
      const context = yield* Layer.buildWithScope(services, scope)
      const { fibers } = yield* Effect.provideContext(
        Effect.andThen(setUp, waitingCalls(edit("a", "1"))),
        context
      ).pipe(Scope.provide(scope))
      yield* Scope.close(scope, Exit.void)
      // Closing ends the wait with a refusal. Without that, joining the fiber would never return.
      assert.strictEqual(yield* endOf(fibers[0]!), "PermissionV2.DeclinedError")
    })
  )
})
