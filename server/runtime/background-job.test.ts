import { assert, it } from "@effect/vitest"
import { Deferred, Effect } from "effect"
import { BackgroundJob, cancelBackgroundJobs } from "#server/runtime/background-job.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { projectIn } from "#test/instance.ts"

const inFolder = <A, E>(work: Effect.Effect<A, E, BackgroundJob>) =>
  Effect.flatMap(Effect.scope, (scope) =>
    Effect.provideService(work, InstanceRef, { directory: "/d", worktree: "/d", project: projectIn("/d"), scope })
  ).pipe(Effect.provide(BackgroundJob.layer))

it.effect("a job ends after all of its work, with the result of the newest", () =>
  inFolder(
    Effect.gen(function* () {
      const jobs = yield* BackgroundJob
      const job = { id: "a", background: false, metadata: {} }
      const first = yield* Deferred.make<string>()
      assert.isTrue(yield* jobs.start(job, Deferred.await(first)))
      assert.isFalse(yield* jobs.start(job, Effect.succeed("twin")))
      assert.isTrue(yield* jobs.extend("a", Effect.fail(new Error("newest"))))
      yield* Effect.repeat(Effect.yieldNow, { times: 10 })
      assert.strictEqual((yield* jobs.get("a"))?.status, "running")

      yield* Deferred.succeed(first, "oldest")
      assert.deepStrictEqual(yield* jobs.wait("a"), { status: "error", text: "newest" })
      assert.deepStrictEqual([yield* jobs.extend("a", Effect.never), yield* jobs.promote("a")], [false, false])
    })
  )
)

it.effect("cancels the jobs of a session recursively, even if they cancel their own session in a finalizer", () =>
  inFolder(
    Effect.gen(function* () {
      const jobs = yield* BackgroundJob
      const stopped: string[] = []
      for (const [id, parentSessionId] of [
        ["grandchild", "child"],
        ["child", "root"],
        ["stranger", "other"]
      ] as const) {
        const cleanUp = Effect.map(cancelBackgroundJobs(jobs, id), () => stopped.push(id))
        const work = Effect.onInterrupt(Effect.never, () => cleanUp)
        yield* jobs.start({ id, background: true, metadata: { sessionId: id, parentSessionId } }, work)
      }
      yield* Effect.repeat(Effect.yieldNow, { times: 10 })
      yield* cancelBackgroundJobs(jobs, "root")
      assert.sameMembers(stopped, ["child", "grandchild"])
      assert.deepStrictEqual(yield* jobs.wait("child"), { status: "cancelled" })
      assert.strictEqual((yield* jobs.get("stranger"))?.status, "running")
    })
  )
)
