import { readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { Path } from "#server/runtime/global.ts"
import { logging } from "#server/runtime/log.ts"

it.live("writes one line per entry from the chosen level on, and removes old files", () =>
  Effect.gen(function* () {
    for (let day = 10; day < 25; day++) writeFileSync(join(Path.log, `2020-01-${day}.log`), "")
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
      while (readdirSync(Path.log).length > 10) yield* Effect.sleep("5 millis")
    }).pipe(Effect.provide(logging({ level: "info", print: false })))

    const newest = readdirSync(Path.log).toSorted().at(-1)!
    const lines = readFileSync(join(Path.log, newest), "utf8").trimEnd().split("\n")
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
