/*
 * Starts real processes that compete for one instance lock and checks that a single one wins, even
 * when a killed holder has left its socket behind. Loading and deciding are separate steps, so
 * that the slow start of Node doesn't spread the attempts out.
 */
import { type ChildProcess, spawn } from "node:child_process"
import { once } from "node:events"
import { join } from "node:path"
import { expect, onTestFinished, test } from "vitest"
import { scratchFolder } from "#test/scratch.ts"

/** Says that it has loaded, waits for a word, and then says whether it is the first instance. */
const script = `
  const { lockInstance } = await import(process.argv[1])
  process.stdin.once("data", () => {
    const lock = lockInstance(process.argv[2], { argv: [], cwd: "", data: "论文" }, () => {})
    process.stdout.write(lock ? "first" : "later")
  })
  process.stdout.write("loaded")`

async function loadStart(userData: string) {
  const module = join(import.meta.dirname, "instance.ts")
  const start = spawn(process.execPath, ["--input-type=module", "-e", script, module, userData], {
    stdio: ["pipe", "pipe", "inherit"]
  })
  onTestFinished(() => void start.kill("SIGKILL"))
  await once(start.stdout, "data")
  return start
}

async function decide(start: ChildProcess) {
  start.stdin?.write("start")
  const [answer] = await once(start.stdout!, "data")
  return String(answer)
}

test("of several starts at the same moment after a crash, exactly one is the first instance", async () => {
  const userData = scratchFolder()
  let first = await loadStart(userData)
  expect(await decide(first)).toBe("first")
  // The winner of the first round is the one killed in the second, so a lock that was taken over
  // is put to the test as well.
  for (let round = 0; round < 2; round++) {
    const starts = await Promise.all(Array.from({ length: 4 }, () => loadStart(userData)))
    first.kill("SIGKILL")
    // Until the old holder is gone it could still accept connections, and all four starts would
    // count as later ones.
    await once(first, "exit")
    const answers = await Promise.all(starts.map(decide))
    expect(answers.toSorted()).toEqual(["first", ...Array(3).fill("later")])
    first = starts[answers.indexOf("first")]!
  }
})
