import { spawn } from "node:child_process"
import { once } from "node:events"
import { existsSync, mkdirSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Fiber } from "effect"
import { Flock } from "#server/runtime/file/directory-lock.ts"
import { Path } from "#server/runtime/global.ts"
import { Hash } from "#server/runtime/hash.ts"

const folderOf = (key: string) => join(Path.state, "locks", `${Hash.fast(key)}.lock`)

/** Starts a process that holds the lock until it gets input. */
const holder = (key: string) =>
  Effect.promise(async () => {
    const hold = `
      import { Effect } from "effect"
      import { Flock } from "#server/runtime/file/directory-lock.ts"
      const ended = new Promise((end) => process.stdin.once("data", end))
      await Effect.runPromise(Flock.withLock(process.argv[1], Effect.promise(() => (console.log("held"), ended))))
      process.exit()`
    const child = spawn(process.execPath, ["--input-type=module", "-e", hold, key], {
      stdio: ["pipe", "pipe", "inherit"]
    })
    await once(child.stdout, "data")
    return child
  })

it.live("waits for the lock until another process releases it", () =>
  Effect.gen(function* () {
    const living = yield* holder("living")
    const waiter = yield* Effect.forkChild(Flock.withLock("living", Effect.succeed(living.exitCode)))
    yield* Effect.sleep("600 millis")
    assert.isUndefined(waiter.pollUnsafe())
    living.stdin.write("end")
    yield* Effect.timeout(Fiber.join(waiter), "10 seconds")
    assert.notInclude(readdirSync(join(Path.state, "locks")).join(), Hash.fast("living"))
  })
)

it.live("keeps a lock whose heartbeat is late after sleep, and breaks it after a crash", () =>
  Effect.gen(function* () {
    const owner = yield* holder("asleep")
    const beforeSleep = Date.now() / 1000 - 3600
    utimesSync(join(folderOf("asleep"), "heartbeat"), beforeSleep, beforeSleep)
    const waiter = yield* Effect.forkChild(Flock.withLock("asleep", Effect.void))
    yield* Effect.sleep("1 second")
    assert.isUndefined(waiter.pollUnsafe())
    owner.kill("SIGKILL")
    yield* Effect.timeout(Fiber.join(waiter), "10 seconds")
  })
)

/** Creates a lock whose files were last modified so many seconds ago. */
function foreignLock(key: string, secondsAgo: number, files: readonly string[]) {
  const folder = folderOf(key)
  mkdirSync(folder, { recursive: true })
  for (const name of files) writeFileSync(join(folder, name), "{}")
  const then = Date.now() / 1000 - secondsAgo
  for (const path of [...files.map((name) => join(folder, name)), folder]) utimesSync(path, then, then)
  return folder
}

it.live.each([
  ["heartbeat", 90, true],
  ["heartbeat", 30, false],
  ["meta.json", 90, true],
  ["nothing else", 90, true],
  ["nothing else", 30, false]
] as const)("a lock with %s, last touched %d seconds ago, is broken: %s", ([file, secondsAgo, isBroken]) =>
  Effect.gen(function* () {
    const key = `${file} ${secondsAgo}`
    const files = { heartbeat: ["heartbeat", "meta.json"], "meta.json": ["meta.json"], "nothing else": [] }[file]
    const folder = foreignLock(key, secondsAgo, files)
    const waiting = Flock.withLock(key, Effect.succeed(true))
    const result = yield* Effect.timeoutOrElse(waiting, {
      duration: isBroken ? "10 seconds" : "500 millis",
      orElse: () => Effect.succeed(false)
    })
    assert.strictEqual(result, isBroken)
    assert.strictEqual(existsSync(folder), !isBroken)
  })
)

it.live.each([
  ["lock token mismatch (not the owner)", '{ "token": "successor" }'],
  ["lock is compromised (metadata invalid)", '{ "tok'],
  ["lock is compromised (metadata missing)", undefined]
] as const)("doesn't release a lock that it has lost: %s", ([reason, owner]) =>
  Effect.gen(function* () {
    const file = join(folderOf(reason), "meta.json")
    const successor = Effect.sync(() => (owner === undefined ? rmSync(file) : writeFileSync(file, owner)))
    const error = yield* Effect.flip(Flock.withLock(reason, successor))
    assert.strictEqual(error.message, `Refusing to release: ${reason}.`)
    assert.isTrue(existsSync(folderOf(reason)))
  })
)

it.live("releases the lock after a failure and after an interruption", () =>
  Effect.gen(function* () {
    yield* Effect.exit(Flock.withLock("again", Effect.fail("no")))
    yield* Effect.timeoutOption(Flock.withLock("again", Effect.never), "20 millis")
    assert.isFalse(existsSync(folderOf("again")))
  })
)
