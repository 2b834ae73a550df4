/*
 * Runs prompts through the run state with its neighbouring services over an in-memory database,
 * and records what reaches the event listeners. The work of each prompt reports busy and then
 * hangs, so a prompt can end only by being stopped: first through `cancel`, then through closing
 * the instance's scope. Both endings must give the caller its `onInterrupt` result and publish the
 * same three events.
 */
import { assert, it } from "@effect/vitest"
import { Effect, Exit, Fiber, Layer, Scope } from "effect"
import { BackgroundJob } from "#server/runtime/background-job.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { SessionRunState } from "#server/session/run-state.ts"
import { SessionStatus } from "#server/session/status.ts"
import { projectIn } from "#test/instance.ts"

const services = SessionRunState.layer.pipe(
  Layer.provideMerge(BackgroundJob.layer),
  Layer.provideMerge(SessionStatus.layer),
  Layer.provideMerge(EventV2Bridge.layer),
  Layer.provide(EventV2.layer),
  Layer.provide(Database.at(":memory:"))
)

it.effect("a run publishes the idle status once when it is cancelled or its folder is closed", () =>
  Effect.gen(function* () {
    const runs = yield* SessionRunState
    const status = yield* SessionStatus
    const heard: string[] = []
    // A status event is recorded by its status, any other by its type, so "idle" and
    // "session.idle" come from two different events.
    yield* (yield* EventV2Bridge).listen(({ type, data }) =>
      Effect.sync(() => heard.push(type === "session.status" ? (data as any).status.type : type))
    )
    const scope = yield* Scope.make()
    const instance = { directory: "/d", worktree: "/d", project: projectIn("/d"), scope }
    const prompt = (sessionID: string) =>
      runs.ensureRunning(sessionID, Effect.succeed("stopped"), {
        messageID: "m",
        work: () => Effect.andThen(status.set(sessionID, { type: "busy" }), Effect.never)
      })

    yield* Effect.gen(function* () {
      const first = yield* Effect.forkChild(prompt("s"))
      while (heard.length === 0) yield* Effect.yieldNow
      assert.strictEqual((yield* Effect.flip(runs.exclusive("s", Effect.void))).sessionID, "s")
      yield* runs.cancel("s")
      // Succeeds only if `cancel` has left the session idle. Being quiet, it adds nothing to
      // `heard`.
      yield* runs.exclusive("s", Effect.void)
      assert.strictEqual(yield* Fiber.join(first), "stopped")
      // `splice(0)` also empties the list, so that the next loop waits for events of the second
      // run.
      assert.deepStrictEqual(heard.splice(0), ["busy", "idle", "session.idle"])

      const second = yield* Effect.forkChild(prompt("other"))
      while (heard.length === 0) yield* Effect.yieldNow
      yield* Scope.close(scope, Exit.void)
      assert.strictEqual(yield* Fiber.join(second), "stopped")
      assert.deepStrictEqual(heard, ["busy", "idle", "session.idle"])
    }).pipe(Effect.provideService(InstanceRef, instance))
  }).pipe(Effect.provide(services))
)
