/*
 * Tests `withLock` on real directories, each in a scratch folder. `leave` fakes a lock that some
 * owner left behind, and `run` starts a separate Node process for the cases that need a second
 * holder, a kill or changed built-ins. `attempt` turns the result into a string, either "taken" or
 * the error's message, so that the tests can compare outcomes. The child processes are steered
 * through stdin and report through stdout.
 */
import { spawn } from "node:child_process"
import { once } from "node:events"
import { existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs"
import { uptime } from "node:os"
import { dirname, join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { expect, onTestFinished, test } from "vitest"
import { withLock } from "#desktop/cloud/lock.ts"
import { scratchFolder } from "#test/scratch.ts"

/**
 * 2147483646 still fits a signed 32-bit integer but is far above the process ids that Linux
 * assigns, so no running process is found for it.
 */
const DEAD = 2 ** 31 - 2
const MINUTE = 60_000
const waiting = (waitMs: number) => ({ waitMs, busyError: () => new Error("busy") })
const newLock = () => join(scratchFolder(), "session.lock")
/**
 * The default wait of 200 ms leaves time for a few polls, which are 50 ms apart.
 */
const attempt = (lock: string, waitMs = 200) =>
  withLock(lock, waiting(waitMs), async () => "taken").catch((error: Error) => error.message)

function leave(lock: string, owner?: object, ageMs = 0) {
  mkdirSync(lock)
  if (owner) writeFileSync(join(lock, "owner.json"), JSON.stringify(owner))
  // Must come last, since writing the owner file changes the directory's modification time. The
  // lock code takes the age of a lock without a process id from that time.
  utimesSync(lock, new Date(), new Date(Date.now() - ageMs))
}

function run(lock: string, code: string) {
  // The code is passed on the command line and has no file of its own, so `./lock.ts` is resolved
  // to a full URL here.
  const head = `
    import { withLock } from ${JSON.stringify(import.meta.resolve("./lock.ts"))}
    const lock = ${JSON.stringify(lock)}
    const locked = (work) => withLock(lock, { waitMs: 25_000, busyError: () => new Error("busy") }, work)\n`
  const child = spawn(process.execPath, ["--input-type=module", "-e", head + code], { stdio: ["pipe", "pipe", 2] })
  // Some children hold a lock or read stdin without end, so they are killed even if the test
  // fails.
  onTestFinished(() => void child.kill("SIGKILL"))
  return child
}

// The parent process serves as an owner that surely runs but isn't this process. The age of the
// lock without a process is capped at half the uptime: two minutes after a boot, a lock four
// minutes old would count as left from before it, so 60 seconds are used.
test.for<[string, () => object | undefined, number, string]>([
  ["a process that is gone", () => ({ pid: DEAD }), 0, "taken"],
  ["a running process", () => ({ pid: process.ppid, startedAt: Date.now() }), 0, "busy"],
  ["a running process without a time", () => ({ pid: process.ppid }), 0, "busy"],
  ["a process from before the last boot", () => ({ pid: process.ppid, startedAt: 1 }), 0, "taken"],
  ["no process yet", () => undefined, Math.min(4 * MINUTE, uptime() * 500), "busy"],
  ["no process for six minutes", () => undefined, 6 * MINUTE, "taken"],
  ["the pid 0 for six minutes", () => ({ pid: 0 }), 6 * MINUTE, "taken"]
])("the result of an attempt to take a lock that is held by %s", async ([, owner, ageMs, outcome]) => {
  const lock = newLock()
  leave(lock, owner(), ageMs)
  expect(await attempt(lock)).toBe(outcome)
  // After "taken", neither the lock nor its `.break` lock may remain. After "busy", the foreign
  // lock must still be there.
  expect(readdirSync(dirname(lock))).toEqual(outcome === "busy" ? ["session.lock"] : [])
})

test.runIf(process.platform === "linux")("a process that is younger than the lock is not its owner", async () => {
  const lock = newLock()
  // Ten seconds is well beyond the two seconds of slack that the lock code allows when it compares
  // start times.
  const startedAt = Date.now() - 10_000
  leave(lock, { pid: run(lock, "process.stdin.resume()").pid, startedAt })
  expect(await attempt(lock)).toBe("taken")
})

test("a waiting process gets the lock after the holder is killed, even if a process died while breaking the lock", async () => {
  const lock = newLock()
  // `resume()` returns the stream, which is truthy, so "held" is printed. The open stdin keeps the
  // child alive; a pending promise alone would not.
  const holder = run(lock, `await locked(() => new Promise(() => console.log(process.stdin.resume() && "held")))`)
  await once(holder.stdout!, "data")
  expect(await attempt(lock)).toBe("busy")
  // The waiting process must first clear this second lock, and can break the main one only on a
  // later poll.
  leave(`${lock}.break`, { pid: DEAD })
  const next = attempt(lock, 20_000)
  holder.kill("SIGKILL")
  expect(await next).toBe("taken")
})

test("if several processes find a dead owner at the same time, only one of them gets the lock", async () => {
  const lock = newLock()
  const counter = join(dirname(lock), "counter")
  writeFileSync(counter, "0")
  // The pause between reading and writing exposes a broken lock: two holders at once would read
  // the same count, and one increment would be lost.
  const code = `
    import { readFileSync, writeFileSync } from "node:fs"
    import { setTimeout as sleep } from "node:timers/promises"
    const counter = ${JSON.stringify(counter)}
    console.log("ready")
    for await (const _ of process.stdin) {
      await locked(async () => {
        const count = Number(readFileSync(counter, "utf8"))
        await sleep(2)
        writeFileSync(counter, String(count + 1))
      })
      console.log("done")
    }`
  const children = Array.from({ length: 4 }, () => run(lock, code))
  const allSpeak = () => Promise.all(children.map((child) => once(child.stdout!, "data")))
  await allSpeak()
  for (let round = 0; round < 25; round++) {
    // This throws if the lock still exists. It can't here, because each child prints "done" only
    // after its release.
    leave(lock, { pid: DEAD })
    for (const child of children) child.stdin!.write("go\n")
    // The listeners are added in the same tick as the writes, so no answer can be missed.
    await allSpeak()
  }
  // 4 children times 25 rounds.
  expect(readFileSync(counter, "utf8")).toBe("100")
})

test("callers in one process get the lock in order, even if others fail or give up", async () => {
  const lock = newLock()
  const order: number[] = []
  const release = Promise.withResolvers<void>()
  const first = withLock(lock, waiting(10_000), () => release.promise)
  // Queued second, it gives up after 20 ms while the first still holds the lock. The four behind
  // it must not move ahead because of that.
  const impatient = attempt(lock, 20)
  const rest = [1, 2, 3, 4].map((number) => withLock(lock, waiting(10_000), async () => order.push(number)))
  expect(await impatient).toBe("busy")
  expect(order).toEqual([])
  release.reject(new Error("failed"))
  await expect(first).rejects.toThrow("failed")
  await Promise.all(rest)
  expect([order, existsSync(lock)]).toEqual([[1, 2, 3, 4], false])
})

test("a lock counts as held while Windows refuses access because another program has opened it", async () => {
  const lock = newLock()
  // Runs in a child because it changes `process.platform` and `fs` for the whole process.
  // `syncBuiltinESMExports` is needed so that the named import of `mkdirSync` in the lock code
  // gets the replacement.
  const code = `
    import fs from "node:fs"
    import { syncBuiltinESMExports } from "node:module"
    Object.defineProperty(process, "platform", { value: "win32" })
    const { mkdirSync } = fs
    let refusals = 2
    fs.mkdirSync = (path, ...options) => {
      if (path === lock && refusals-- > 0) throw Object.assign(new Error("held"), { code: "EPERM" })
      return mkdirSync(path, ...options)
    }
    syncBuiltinESMExports()
    console.log(await locked(async () => "taken").catch((error) => error.message), refusals)`
  const [answer] = await once(run(lock, code).stdout!, "data")
  // The counter goes 2, 1, 0: two calls are refused, and the third succeeds and leaves -1. So the
  // lock was tried exactly three times.
  expect(String(answer).trim()).toBe("taken -1")
})

test("taking the same lock twice fails at once, but work that was left for later can take it again", async () => {
  const lock = newLock()
  const released = Promise.withResolvers<void>()
  // The promise is returned inside an object. Returned bare, it would be awaited before the
  // release, while it waits for `released`, which is resolved only afterwards.
  const { later } = await withLock(lock, waiting(200), async () => {
    await sleep(1)
    expect(await attempt(lock)).toContain("not re-entrant")
    expect(await attempt(`${lock}2`)).toBe("taken")
    return { later: released.promise.then(() => attempt(lock)) }
  })
  released.resolve()
  expect(await later).toBe("taken")
})

test("a lock that now belongs to another process is not removed", async () => {
  const lock = newLock()
  // Replacing the record imitates a lock that another process has taken over. The release compares
  // process id and start time, finds a different owner and leaves the directory alone.
  await withLock(lock, waiting(200), async () => writeFileSync(join(lock, "owner.json"), '{"pid":1,"startedAt":2}'))
  expect(existsSync(lock)).toBe(true)
})
