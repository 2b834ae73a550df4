/*
 * Sends entries through the logging layer into the log folder, then reads the newest file back and
 * compares its lines. Two files with a set age show which old ones are removed.
 */
import { existsSync, readdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { Path } from "#server/runtime/global.ts"
import { logging } from "#server/runtime/log.ts"

// Needs the live clock, because the polling loop below really has to sleep while the removal goes
// on.
it.live("writes one line per entry from the chosen level on, and removes old files", () =>
  Effect.gen(function* () {
    const ageDays = { "old.log": 15, "recent.log": 13 }
    for (const [name, days] of Object.entries(ageDays)) {
      writeFileSync(join(Path.log, name), "")
      // `utimesSync` takes seconds, while `Date.now` gives milliseconds.
      const writtenAt = Date.now() / 1000 - days * 24 * 60 * 60
      utimesSync(join(Path.log, name), writtenAt, writtenAt)
    }
    yield* Effect.gen(function* () {
      yield* Effect.logInfo("打开 文件夹", {
        directory: "/论文",
        size: { width: 3 },
        names: ["a", "b"],
        text: "one\ntwo"
      })
      yield* Effect.logDebug("not written")
      yield* Effect.logError("failed").pipe(Effect.annotateLogs({ session: "ses_1" }), Effect.withLogSpan("turn"))
      yield* Effect.logWarning("bad", new Error("disk full"))
      yield* Effect.logInfo("", { list: [{ a: 1 }, { b: 2 }], "x\ntimestamp": 1 })
      // Old files are removed in the background.
      while (existsSync(join(Path.log, "old.log"))) yield* Effect.sleep("5 millis")
    }).pipe(Effect.provide(logging({ level: "info", print: false })))

    const names = readdirSync(Path.log).toSorted()
    assert.include(names, "recent.log")
    // "old.log" is gone by now, so the last name besides "recent.log" is the file written above.
    const newest = names.findLast((name) => name !== "recent.log")!
    const lines = readFileSync(join(Path.log, newest), "utf8").trimEnd().split("\n")
    // Time and run id differ on each run, so they are checked by shape and cut off, and only the
    // level is kept. The duration of the "turn" span is set to 0 for the same reason.
    const start = /^timestamp=\d{4}-\d\d-\d\dT[\d:.]+Z level=(\w+) run=\w{8} /
    assert.deepStrictEqual(
      lines.map((line) => [start.exec(line)?.[1], line.replace(start, "").replace(/turn=\d+/, "turn=0")]),
      [
        ["INFO", String.raw`message="打开 文件夹" directory=/论文 size.width=3 names=a,b text="one\ntwo"`],
        ["ERROR", "message=failed turn=0 session=ses_1"],
        ["WARN", 'message=bad message="disk full"'],
        ["INFO", String.raw`message="" list="[{\"a\":1},{\"b\":2}]" "x\ntimestamp"=1`]
      ]
    )
  })
)
