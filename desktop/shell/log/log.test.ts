/*
 * Checks the log through the files it leaves on disk: redaction, size limit, deletion by age, a
 * closed terminal and the summary of an unresponsive page. Each test starts logging in a scratch
 * folder of its own, because the logger keeps its run folder and file sizes in module state.
 */
import { readdirSync, readFileSync, statSync, utimesSync } from "node:fs"
import { basename, join } from "node:path"
import { afterEach, expect, test, vi } from "vitest"
import { initLogging, write } from "#desktop/shell/log/log.ts"
import { createUnresponsiveSampler } from "#desktop/shell/window/recovery/sampler.ts"
import { scratchFolder } from "#test/scratch.ts"

afterEach(() => vi.useRealTimers())

// The third value of each row must survive, which shows that redaction stops at the end of the
// credential.
test.each([
  ["WebSocket to 'ws://h/pty?auth_token=SECRET%3D&cursor=1' failed", undefined, "cursor=1"],
  ["x", { url: "http://h/?a=1&ticket=SECRET", status: 401 }, "401"],
  ["x", { headers: { Authorization: "Basic SECRET" }, status: 401 }, "401"],
  ['{"authorization":"Bearer SECRET","ticket":"SECRET","status":401}', undefined, "401"]
])("the log of the message %s with the data %j contains no credentials", (message, data, kept) => {
  const run = initLogging(scratchFolder(), { console: false })
  write("renderer", message, data)
  const text = readFileSync(join(run, "renderer.log"), "utf8")
  expect(text).not.toContain("SECRET")
  expect(text).toContain(kept)
})

test("log files have at most 5 MiB, and are deleted after two weeks", () => {
  const root = scratchFolder({ "old/main.log": "", "recent/main.log": "" })
  // Fifteen days old, one more than the logger keeps.
  utimesSync(join(root, "old"), 0, Date.now() / 1000 - 15 * 24 * 3600)
  const run = initLogging(root, { console: false })
  // Each line takes about 1.2 MB, as the character has three bytes. Four lines fit into 5 MiB, the
  // fifth moves them to the old file, and the new file ends with two.
  for (let count = 0; count < 6; count++) write("../a", "论".repeat(400_000))
  expect(readdirSync(root).sort()).toEqual([basename(run), "recent"])
  const sizes = readdirSync(run).map((name) => Math.floor(statSync(join(run, name)).size / 1_200_000))
  expect(sizes).toEqual([2, 4])
})

test.each(["EPIPE", "EIO"])(
  "after the terminal was closed (%s), the app still runs and writes its log file",
  (code) => {
    const run = initLogging(scratchFolder(), { console: true })
    // Reaches the listener that logging has added to the output. Without a listener, emitting an
    // error would throw.
    process.stdout.emit("error", Object.assign(new Error(code), { code }))
    const print = vi.spyOn(process.stdout, "write")
    // Needs the level "warn": an "info" line isn't printed anyway, so the test would prove
    // nothing.
    write("main", "未保存", undefined, "warn")
    expect(print).not.toHaveBeenCalled()
    print.mockRestore()
    expect(readFileSync(join(run, "main.log"), "utf8")).toContain("未保存")
  }
)

test("the call stacks of an unresponsive page are logged by frequency", async () => {
  vi.useFakeTimers()
  const run = initLogging(scratchFolder(), { console: false })
  const stacks = ["rare", "often", "often", "often"]
  const page = { name: "w", url: () => "u", canSample: () => true, callStack: async () => stacks.shift() }
  const sampler = createUnresponsiveSampler(page)
  sampler.start()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(sampler.stopAndFlush()).toBe(false)
  expect(readFileSync(join(run, "window.log"), "utf8")).toContain(
    "Window: w\nURL: u\n<3> often\n<1> rare\nTotal Samples: 4\n"
  )
})
