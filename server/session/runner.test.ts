/*
 * Drives the runners directly, with arrays in place of stored conversations and published
 * statuses. Time is counted in yields of the fiber, so the tests can place a prompt, a stop or a
 * failure at a chosen step of a run, and some try a whole range of offsets to hit the gaps between
 * two runs. The order of entries in `news` then shows whether work waited for clean-up or idle was
 * announced too often.
 */
import { assert, describe, it } from "@effect/vitest"
import { Deferred, Effect, Exit, Fiber } from "effect"
import { makeRunners, type Run } from "#server/session/runner.ts"

/**
 * Yields once more than `steps`, because `times` counts only the repetitions: `pause(0)` yields
 * once, `pause(3)` four times.
 */
const pause = (steps: number) => Effect.repeat(Effect.yieldNow, { times: steps })

/**
 * Makes a runner for a conversation, with work that answers all of its messages. The work fails if two runs overlap.
 */
function makeSession() {
  const prompts: string[] = []
  const answered = new Set<string>()
  const news: string[] = []
  let going = 0

  const runners = makeRunners<string, never>(() => Effect.sync(() => void news.push("idle")))
  const work = (run: Run) =>
    Effect.gen(function* () {
      // The count drops only after the pause in the clean-up below, so a run that starts during
      // another's clean-up fails here too. The failure becomes the run's exit, which then differs
      // from the expected "answer".
      assert.strictEqual(++going, 1, "runs at once")
      news.push("busy")
      while (true) {
        // A copy, so a prompt that arrives during the pause isn't marked as answered. The next
        // round of the loop reads it.
        const read = [...prompts]
        for (const message of read) run.sawMessage(message)
        if (read.every((message) => answered.has(message))) break
        yield* pause(3)
        for (const message of read) answered.add(message)
      }
      // The conversation has been read for the last time, but the run is not over yet.
      yield* pause(3)
      return "answer"
    }).pipe(
      Effect.ensuring(
        Effect.andThen(
          pause(3),
          Effect.sync(() => going--)
        )
      )
    )
  const prompt = (messageID: string) =>
    Effect.suspend(() => {
      prompts.push(messageID)
      return runners.join("s", { messageID, work })
    })
  return { runners, prompt, answered, news }
}

describe("a session's runner", () => {
  it.effect("answers every prompt, at whatever moment of a run it arrives", () =>
    Effect.gen(function* () {
      for (let moment = 0; moment < 60; moment++) {
        const { prompt, answered, news, runners } = makeSession()
        // With `moment` 10, the prompts wait `pause(0)`, `pause(10)`, `pause(20)` and `pause(30)`.
        // Depending on `moment`, they meet a run at work, its last pause, its clean-up or an idle
        // session.
        const prompts = ["first", "second", "third", "fourth"].map((name, index) =>
          Effect.andThen(pause(moment * index), prompt(name))
        )
        const results = yield* Effect.all(prompts, { concurrency: "unbounded" })
        assert.deepStrictEqual(results, Array(4).fill(Exit.succeed("answer")))
        assert.strictEqual(answered.size, 4, `${moment} steps apart`)
        assert.isFalse(runners.isBusy("s"))
        assert.strictEqual(news.at(-1), "idle")
        // Consecutive runs of one turn may give "busy busy idle". Two idles in succession would
        // mean that an end was announced without a run before it.
        assert.notMatch(news.join(" "), /idle idle/)
      }
    })
  )

  it.effect("waits for the clean-up of a cancelled run before it starts the next one", () =>
    Effect.gen(function* () {
      const news: string[] = []
      const say = (text: string) => Effect.sync(() => void news.push(text))
      const runners = makeRunners<string, never>(() => say("idle"))
      const cleaned = yield* Deferred.make<void>()
      const endless = () =>
        Effect.never.pipe(Effect.onInterrupt(() => Effect.andThen(Deferred.await(cleaned), say("cleaned up"))))
      const first = yield* Effect.forkChild(runners.join("s", { messageID: "1", work: endless }))
      const joined = yield* Effect.forkChild(runners.join("s", { messageID: "2", work: endless }))
      yield* pause(5)

      const cancelled = yield* Effect.forkChild(Effect.andThen(runners.cancel("s"), say("cancelled")))
      yield* pause(5)
      // The cancelled turn is closed but not over, so it counts as busy, and the third prompt gets
      // a turn of its own that waits for it.
      assert.isTrue(runners.isBusy("s"))
      const next = yield* Effect.forkChild(
        runners.join("s", { messageID: "3", work: () => Effect.as(say("next"), "answer") })
      )
      yield* pause(5)
      assert.deepStrictEqual(news, [])

      yield* Deferred.succeed(cleaned, undefined)
      assert.deepStrictEqual([yield* Fiber.join(first), yield* Fiber.join(joined)], [undefined, undefined])
      assert.deepStrictEqual(yield* Fiber.join(next), Exit.succeed("answer"))
      yield* Fiber.join(cancelled)
      // `cancel` and the next turn both wait for the same fiber, so the place of "cancelled" among
      // the later entries isn't part of the check.
      assert.deepStrictEqual(
        news.filter((text) => text !== "cancelled"),
        ["cleaned up", "idle", "next", "idle"]
      )
    })
  )

  it.effect("never starts two runs at once after a stop, at whatever moments the next prompts arrive", () =>
    Effect.gen(function* () {
      for (let moment = 0; moment < 30; moment++) {
        const { prompt, runners } = makeSession()
        const first = yield* Effect.forkChild(prompt("first"))
        yield* pause(5)
        // Starts immediately, so that the turn is closed before the next prompts arrive. With
        // `moment` 0 they could otherwise join the run that is being stopped.
        yield* Effect.forkChild(runners.cancel("s"), { startImmediately: true })
        const next = ["second", "third"].map((name, index) => Effect.andThen(pause(moment * index), prompt(name)))
        const results = yield* Effect.all(next, { concurrency: "unbounded" })
        assert.deepStrictEqual(results, Array(2).fill(Exit.succeed("answer")), `${moment} steps apart`)
        assert.isUndefined(yield* Fiber.join(first))
      }
    })
  )

  it.effect("reports a failed run only to callers whose message the run has read", () =>
    Effect.gen(function* () {
      const runners = makeRunners<string, string>(() => Effect.void)
      const fails = () => Effect.andThen(pause(10), Effect.fail("no such agent"))
      const first = yield* Effect.forkChild(runners.join("s", { messageID: "1", work: fails }))
      yield* pause(5)
      // Joins while the first run is paused. That run doesn't report message 2 as read, so its
      // failure isn't passed on, and the turn goes on with this job's own work.
      const second = yield* runners.join("s", { messageID: "2", work: () => Effect.succeed("answer") })
      assert.deepStrictEqual(yield* Fiber.join(first), Exit.fail("no such agent"))
      assert.deepStrictEqual(second, Exit.succeed("answer"))
    })
  )

  it.effect("lets a prompt wait for an exclusive job, whose end publishes no idle status", () =>
    Effect.gen(function* () {
      const { runners, prompt, news } = makeSession()
      const say = (text: string) => Effect.sync(() => void news.push(text))
      const alone = (work: Effect.Effect<void>) => runners.exclusive("s", { work: () => work, isQuiet: true })
      assert.deepStrictEqual(yield* alone(Effect.void), Exit.void)

      const job = yield* Effect.forkChild(alone(Effect.andThen(pause(20), say("reverted"))))
      yield* pause(2)
      assert.strictEqual(yield* alone(say("second")), "busy")
      const waiting = yield* Effect.forkChild(
        Effect.andThen(runners.admit("s", Effect.as(say("stored"), undefined)), prompt("1"))
      )
      yield* Fiber.join(job)
      // The job is over, but the prompt is still being stored or already has its turn. Either one
      // keeps the session busy.
      assert.strictEqual(yield* alone(say("third")), "busy")
      assert.deepStrictEqual(yield* Fiber.join(waiting), Exit.succeed("answer"))
      assert.deepStrictEqual(news, ["reverted", "stored", "busy", "idle"])
    })
  )

  it.effect("starts no run for a prompt that was cancelled while it was being stored, unless it is sent again", () =>
    Effect.gen(function* () {
      const { runners, prompt, news } = makeSession()
      const stored = Effect.as(pause(20), { info: { id: "1" } })
      const waiting = yield* Effect.forkChild(Effect.andThen(runners.admit("s", stored), prompt("1")))
      yield* pause(5)
      // No turn exists yet, so this only marks the prompt as stopped and publishes idle. The later
      // `join` finds the message's ID among the cancelled ones and returns undefined.
      yield* runners.cancel("s")
      assert.isUndefined(yield* Fiber.join(waiting))
      assert.deepStrictEqual(news, ["idle"])
      // The first `join` used up the mark, so the same message now starts a run.
      assert.deepStrictEqual(yield* prompt("1"), Exit.succeed("answer"))
    })
  )

  for (const [ending, expected] of [
    ["ends", ["prepared", "stored", "ended", "busy", "idle"]],
    ["is cancelled", ["prepared", "stored", "ended", "idle"]]
  ] as const) {
    it.effect(`answers a prompt after a shell command, unless that is cancelled: it ${ending}`, () =>
      Effect.gen(function* () {
        const { runners, prompt, news } = makeSession()
        const say = (text: string) => Effect.sync(() => void news.push(text))
        // The job runs uninterruptibly except for the long pause. `Effect.exit` absorbs its
        // interruption, so "ended" is reported and the job succeeds in both cases.
        const work = Effect.fnUntraced(function* (ready: Effect.Effect<void>) {
          yield* Effect.andThen(pause(10), say("prepared"))
          yield* ready
          yield* Effect.exit(Effect.interruptible(pause(100)))
          yield* say("ended")
        })
        const shell = yield* Effect.forkChild(runners.exclusive("s", { work, isQuiet: false }))
        yield* pause(2)
        yield* runners.admit("s", Effect.as(say("stored"), undefined))
        const waiting = yield* Effect.forkChild(prompt("1"))
        yield* pause(2)
        if (ending === "is cancelled") yield* runners.cancel("s")
        assert.deepStrictEqual(yield* Fiber.join(shell), Exit.void)
        assert.deepStrictEqual(yield* Fiber.join(waiting), ending === "ends" ? Exit.succeed("answer") : undefined)
        assert.deepStrictEqual(news, [...expected])
      })
    )
  }

  it.effect("continues a run after its caller is interrupted, until the folder is closed", () =>
    Effect.gen(function* () {
      let isRunning = false
      const runners = makeRunners<string, never>(() => Effect.void)
      const work = () =>
        Effect.suspend(() => {
          isRunning = true
          return Effect.never
        }).pipe(Effect.ensuring(Effect.sync(() => (isRunning = false))))
      const caller = yield* Effect.forkChild(runners.join("s", { messageID: "1", work }))
      yield* pause(5)
      yield* Fiber.interrupt(caller)
      assert.isTrue(isRunning)
      // Returns after the work's clean-up, so the flag can be checked without a pause.
      yield* runners.dispose
      assert.isFalse(isRunning)
      assert.isUndefined(yield* runners.join("s", { messageID: "2", work }))
    })
  )
})
